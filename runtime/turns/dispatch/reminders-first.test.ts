import { expect, test } from 'vitest';
import { testTurns } from '../../../tests/support/test-turns.ts';
import type { EngineRequest } from '../../engines/contract/engine-request.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

const minute = 60_000;

async function reminded(options: Parameters<typeof testTurns>[0] = {}) {
  const company = await testTurns(options);
  const { services, ben, chat } = company;
  const room = chat([ben]);
  const remind = (text: string, inMs: number, conversationId = room) =>
    services.scheduler.create({
      ownerId: ben,
      kind: 'reminder',
      title: text,
      conversationId,
      spec: { at: services.clock.now() + inMs },
    });
  return { ...company, room, remind };
}

function oneCall({ onEvent }: EngineRequest): void {
  onEvent({ type: 'tool_start', callId: 'c1', name: 'files.read', args: {}, own: false });
  onEvent({ type: 'tool_end', callId: 'c1', ok: true });
}

test('a due reminder goes before waiting lines and work', async () => {
  const { services, chat, say, next, pass, remind, ben } = await reminded();
  say(chat([ben]), 'Hello');
  const first = await next();
  say(chat([ben]), 'And this?', { priority: 'important' });
  services.wakes.wake({ wokenBy: ownersWords, agentId: ben, reason: 'task', note: 'Tidy up' });
  remind('Medicine', minute);
  await pass(minute);
  await first.end('Hi <idle/>');
  expect((await next()).text).toContain('Medicine');
});

test('a turn makes way for a reminder after its tool call, not in the middle of its answer, and goes on after it', async () => {
  const { services, chat, say, next, pass, attempts, remind, ben } = await reminded();
  say(chat([ben]), 'Long work');
  const work = await next();
  remind('Medicine', minute);
  await pass(minute);
  expect([work.signal.aborted, attempts]).toEqual([false, []]);
  oneCall(work);
  const medicine = await next();
  expect(medicine.text).toContain('Medicine');

  remind('Drops', minute, chat([ben]));
  await pass(minute);
  oneCall(medicine);
  await (await next()).end('Drops! <idle/>');
  const again = await next();
  expect(again.text).toContain('Medicine');
  oneCall(again);
  await again.end('Medicine! <idle/>');
  expect((await next()).text).toMatch(/^My last turn was interrupted\. I continue.*Long work$/s);
  expect(services.log.problems()).toEqual([]);
});

test('important lines that cut off a reminder are read first, and however many come, it is not lost', async () => {
  const { chat, say, next, pass, remind, ben, heard } = await reminded({ engine: { steer: async () => false } });
  const [other, notices] = [chat([ben]), heard('notify')];
  remind('Medicine', minute);
  await pass(minute);
  for (let nth = 0; nth < 7; nth++) {
    expect((await next()).text).toContain('Medicine');
    say(other, `Question ${nth}`, { priority: 'important' });
    const answer = await next();
    expect(answer.text).toContain(`Question ${nth}`);
    await answer.end('Yes <idle/>');
  }
  await (await next()).end('Medicine! <idle/>');
  expect(notices.map(({ kind }) => kind)).not.toContain('blocker');
});

test('a step that waits for the person’s yes holds up no reminder, and its request stays', async () => {
  const { services, chat, say, next, pass, remind, ben } = await reminded();
  services.settings.update({ security: { mode: 'secure' } });
  say(chat([ben]), 'Clean the disk');
  const work = await next();
  work.onEvent({ type: 'tool_start', callId: 'c1', name: 'shell.exec', args: {}, own: false });
  const step = work.callTool('shell.exec', { command: 'rm -r cache' }, 'c1');
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  remind('Medicine', minute);
  await pass(minute);
  expect(JSON.stringify(await step)).toContain('has not answered yet');
  work.onEvent({ type: 'tool_end', callId: 'c1', ok: false });
  expect((await next()).text).toContain('Medicine');
  expect(services.security.requests()).toHaveLength(1);
});

test('a reminder for the chat in which the agent works stands before that work', async () => {
  const { say, next, pass, remind, room } = await reminded();
  say(room, 'Long work');
  const work = await next();
  remind('Medicine', minute);
  await pass(minute);
  oneCall(work);
  expect((await next()).text).toMatch(/Medicine\n\nThis comes first.*My last turn was interrupted.*Long work$/s);
});

test('a reminder that comes late says for when it was meant, a repeating one too', async () => {
  const { services, next, pass, ben, room } = await reminded();
  services.agents.update(ben, { status: 'paused' });
  services.scheduler.create({
    ownerId: ben,
    kind: 'reminder',
    title: 'Medicine',
    conversationId: room,
    spec: { everyMs: 60 * minute },
  });
  await pass(60 * minute);
  await pass(20 * minute);
  services.agents.update(ben, { status: 'idle' });
  const late = await next();
  expect(late.text).toMatch(/ Medicine\nThis comes late: it was meant for Mon 2 Mar 10:00/);
  await late.end('<idle/>');
  await pass(40 * minute);
  expect((await next()).text).toMatch(/: Medicine$/);
});
