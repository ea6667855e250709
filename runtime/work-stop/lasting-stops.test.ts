import { expect, test, vi } from 'vitest';
import { minuteMs } from '../../common/time/durations.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { benSplits } from '../splits/splits.test-support.ts';
import { retryNote } from '../turns/retry-note.ts';
import { wayBackKey } from '../turns/ways-back.ts';
import { ownersWords } from '../visibility/whose-words.ts';

interface Begun extends Awaited<ReturnType<typeof testTurns>> {
  room: string;
  taskId: string;
  runId: string;
}

/** Each way in which a person ends what an agent is at. */
const stops: Record<string, (company: Begun) => unknown> = {
  'a turn': ({ services, runId }) => callMethod(services, 'runs.cancel', { runId }),
  'a chat': ({ services, room }) => callMethod(services, 'messages.stop', { conversationId: room }),
  'all work': ({ services }) => callMethod(services, 'work.stop', {}),
  'an agent that is archived': ({ services, ben }) => callMethod(services, 'agents.archive', { id: ben }),
  'a task that somebody else gets': ({ services, taskId: id, ida }) =>
    callMethod(services, 'tasks.give', { id, to: ida }),
  'a task that is dropped': ({ services, taskId: id }) =>
    callMethod(services, 'tasks.finish', { id, status: 'dropped' }),
  'a task that is deleted': ({ services, taskId: id }) => callMethod(services, 'tasks.delete', { id }),
};

// An archived agent's task is its manager's.
const ofTasks = Object.entries(stops).filter(([what]) => !/chat|agent/.test(what));
const ofChats = Object.entries(stops).filter(([what]) => !what.includes('task'));

async function begin(about: 'chat' | 'task', deaf: boolean) {
  const company = await testTurns({ deaf });
  const { services, chat, say, next, ben, ida } = company;
  services.agents.update(ida, { status: 'paused' });
  const room = chat([ben]);
  let taskId = '';
  if (about === 'chat') say(room, 'Book the train');
  else ({ id: taskId } = await callMethod(services, 'tasks.create', { title: 'Book the train', to: ben }));
  const turn = await next();
  return { ...company, room, taskId, runId: turn.runId, turn };
}

test.each(ofChats)('the Stop of %s holds though the app ends before the turn does', async (_, stop) => {
  const company = await begin('chat', true);
  const { services, crash, pass, attempts, answers, room, runId } = company;
  await Promise.race([stop(company), settled()]);
  await crash();
  await services.workStop.resume();
  await pass(5 * minuteMs);
  expect(attempts.map(({ text }) => text)).toEqual([]);
  expect(answers(room)).toMatchObject([{ state: 'stopped', runId }]);
});

test.each(ofTasks)('the Stop of %s holds for its task though the app ends before the turn does', async (_, stop) => {
  const company = await begin('task', true);
  const { services, crash, pass, attempts } = company;
  await Promise.race([stop(company), settled()]);
  await crash();
  await services.workStop.resume();
  await pass(5 * minuteMs);
  expect(attempts.map(({ text }) => text)).toEqual([]);
});

test.each([...ofChats.map((one) => ['chat', ...one] as const), ...ofTasks.map((one) => ['task', ...one] as const)])(
  'work of a %s that waits to be tried again ends with the Stop of %s',
  async (about, _, stop) => {
    const company = await begin(about, false);
    const { services, pass, attempts, turn, answers, room, say, next, ben } = company;
    await turn.end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
    await stop(company);
    await services.workStop.resume();
    await pass(5 * minuteMs);
    expect(attempts.map(({ text }) => text)).toEqual([]);
    if (about === 'task' || services.agents.get(ben)?.archivedAt) return;
    expect(answers(room)).toMatchObject([{ state: 'stopped', runId: turn.runId }]);
    say(room, 'Water the plants');
    expect((await next()).text).toContain('A person stopped my last turn here.');
  },
);

test('the Stop of a chat ends what an agent who is archived would go on with once it is back', async () => {
  const { services, pass, attempts, turn, room, ben } = await begin('chat', false);
  await turn.end({ stop: 'error', error: { code: 'internal', message: 'Broken.' } });
  await callMethod(services, 'agents.archive', { id: ben });
  await callMethod(services, 'messages.stop', { conversationId: room });
  await callMethod(services, 'agents.restore', { id: ben });
  await pass(5 * minuteMs);
  expect(attempts.map(({ text }) => text)).toEqual([]);
});

test.each(ofChats)('what another PC had begun with, and sent on, ends with the Stop of %s', async (_, stop) => {
  const company = await begin('chat', false);
  const { services, pass, attempts, room, ben } = company;
  const about = { agentId: ben, conversationId: room, wokenBy: ownersWords } as const;
  const arrive = () => {
    services.wakes.wake({ ...about, reason: 'retry', note: retryNote({ cause: 'restart' }) });
    services.wakes.wake({ ...about, reason: 'event', note: 'I go on.', coalesceKey: wayBackKey('continue', room) });
  };
  arrive();
  await stop(company);
  if (services.workStop.stopped) arrive();
  await services.workStop.resume();
  await pass(5 * minuteMs);
  expect(attempts.map(({ text }) => text)).toEqual([]);
});

test.each(ofChats.filter(([what]) => !what.includes('archived')))(
  'what a turn had asked before its end still waits for an answer after the Stop of %s',
  async (_, stop) => {
    const company = await begin('chat', false);
    const { services, say, next, turn, room, ben: agentId } = company;
    services.settings.update({ security: { mode: 'secure' } });
    const asked = services.security.gate({
      agentId,
      runId: turn.runId,
      chatId: room,
      capability: 'commands',
      summary: 'Run: book',
      fingerprint: 'book',
    });
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    services.security.endWaits(turn.runId);
    await asked;
    await turn.end('I wait for your yes.');
    say(room, 'Water the plants');
    const { runId } = await next();
    await stop({ ...company, runId });
    expect(services.security.requests()).toHaveLength(1);
  },
);

test.each([
  { stopped: 'their turn', goesOn: ['Order pens'], stop: 'runs.cancel' as const },
  { stopped: 'the chat, in which the colleague’s turn runs', goesOn: [], stop: 'messages.stop' as const },
])('where a colleague has ordered something too, the Stop of $stopped ends no more and no less', async (how) => {
  const { services, chat, say, next, pass, attempts, ben, ann } = await testTurns();
  const room = chat([ben], { people: [ann] });
  const broken = { stop: 'error', error: { code: 'internal', message: 'Broken.' } } as const;
  say(room, 'Order cake');
  const owners = await next();
  say(room, 'Order pens', { authorId: ann });
  await owners.end(broken);
  const anns = await next();
  if (how.stop === 'messages.stop') await callMethod(services, how.stop, { conversationId: room });
  else {
    await anns.end(broken);
    await callMethod(services, how.stop, { runId: owners.runId });
  }
  await pass(5 * minuteMs);
  expect(attempts.map(({ text }) => /Order \w+(?!.*Order)/s.exec(text)?.[0])).toEqual(how.goesOn);
});

test('a task that was dropped right before the app ended sets nobody to work', async () => {
  const { services, taskId: id, crash, attempts, ben } = await begin('task', true);
  // Whatever follows from the drop comes too late.
  const late = [vi.spyOn(services.wakes, 'cancelTask'), vi.spyOn(services.turns, 'activity')] as const;
  late[0].mockImplementation(() => {});
  late[1].mockReturnValue([]);
  await callMethod(services, 'tasks.finish', { id, status: 'dropped' });
  for (const step of late) step.mockRestore();
  await crash();
  expect([attempts, services.wakes.list(ben)]).toEqual([[], []]);
});

test('what a stopped turn was about to split off does not begin with the next start', async () => {
  const { services, split, states, crash, origin, attempts } = await benSplits({ deaf: true });
  const group = split(['Hotels']);
  void callMethod(services, 'runs.cancel', { runId: origin.runId });
  await crash();
  expect([states(group), attempts]).toEqual(['stopped: stopped', []]);
});
