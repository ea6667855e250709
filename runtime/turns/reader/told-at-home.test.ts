import { expect, test, vi } from 'vitest';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { isNearbyLine } from '../../models/home/nearby-line.ts';
import { withHomeAndCloud, wordsIn } from './telling-company.test-support.ts';

type Company = Awaited<ReturnType<typeof withHomeAndCloud>>;

/** Ben is told something by the owner, and makes of it what he then works on. */
async function toldBen(company: Company, line: { model?: string }) {
  const { services, ben, say, turnIn } = company;
  const room = services.chats.create({ agentIds: [ben], createdBy: 'human' }).id;
  say(room, 'I have gout, homeqline.', line);
  const { runId, model, end } = await turnIn(room);
  expect(model).toBe('llama');
  const tools = toolsOf(services, ben, { runId, conversationId: room });
  const at = new Date(services.clock.now() + 3 * hourMs).toISOString();
  const made = [
    await tools('tasks.add', { title: 'Find a doctor homeqtask', notes: 'homeqwhy', for: 'me', quest: 'none' }),
    await tools('tasks.remind', { at, text: 'Ask the doctor homeqremind' }),
  ];
  expect(made.map(({ isError, text }) => isError && text)).toEqual([false, false]);
  await end('Eat no offal, homeqanswer.');
  return room;
}

/** What Ben is told in a turn that the owner begins, with what he then looks up. */
async function knows({ services, ben, say, turnIn }: Company, room: string) {
  say(room, 'And the weather?');
  const { system, input, history, runId, model, end } = await turnIn(room);
  const tools = toolsOf(services, ben, { runId, conversationId: room });
  const calls = [
    ['tasks.list', {}],
    ['tasks.list', { search: 'doctor' }],
    ['tasks.remind', { list: true }],
    ['tasks.add', { title: 'Find a doctor', for: 'me', quest: 'none' }],
    ['chat.list', {}],
    ['chat.read', {}],
    ['agents.log', {}],
  ] as const;
  const found: unknown[] = [system, input, history];
  for (const [name, args] of calls) found.push(await tools(name, args));
  await end('Rain.');
  return { model, words: wordsIn(found) };
}

test('what an agent makes of words for a picked model at home is told to no other, and is worked on there', async () => {
  const company = await withHomeAndCloud();
  const { services, ben, pass, attempts } = company;
  services.agents.update(ben, { modelPolicy: { prefer: ['compatible:cloud'] } });
  const room = await toldBen(company, { model: 'compatible:llama' });
  expect(await knows(company, room)).toEqual({ model: 'cloud', words: [] });

  // The reminder rings, and the next morning asks about the task.
  const rung: string[] = [];
  for (let hours = 0; hours < 30; hours += 3) {
    await pass(3 * hourMs);
    for (let turn = attempts.shift(); turn; turn = attempts.shift()) {
      rung.push(...wordsIn(turn.text).map((word) => `${word} ${turn?.model}`));
      if (turn.model === 'cloud') expect(wordsIn([turn.system, turn.input, turn.history])).toEqual([]);
      await turn.end('<idle/>');
      await settled();
    }
  }
  expect(new Set(rung)).toEqual(new Set(['homeqremind llama', 'homeqtask llama']));
});

test('such work waits for its model, holds up nothing else, and leaves home after a yes', async () => {
  const company = await withHomeAndCloud();
  const { services, ben, say, pass, attempts, next } = company;
  services.agents.update(ben, { modelPolicy: { prefer: ['compatible:cloud'] } });
  const room = await toldBen(company, { model: 'compatible:llama' });
  const atWork = await next();
  expect([atWork.model, atWork.text]).toEqual(['llama', expect.stringContaining('homeqtask')]);
  await toolsOf(services, ben, { runId: atWork.runId })('tasks.update', {
    id: services.runs.get(atWork.runId)?.taskId,
    status: 'done',
    result: 'Found',
  });
  await atWork.end('<idle/>');
  await pass(3 * hourMs - secondMs);
  services.accounts.update('llama', { enabled: false });
  await services.catalog.flush();
  await pass(secondMs);
  say(room, 'And the weather?');
  const hosted = await next();
  expect([hosted.model, hosted.text]).toEqual(['cloud', expect.stringContaining('weather')]);
  await hosted.end('Rain. <idle/>');
  expect(attempts).toEqual([]);

  callMethod(services, 'models.letOther', { agentId: ben });
  const freed = await next();
  expect([freed.model, freed.text]).toEqual(['cloud', expect.stringContaining('homeqremind')]);
});

test('an agent at home asks before it hands work to one that works elsewhere', async () => {
  const company = await withHomeAndCloud();
  const { services, mara, ben, chat, say, turnIn } = company;
  services.agents.update(ben, { modelPolicy: { pin: 'compatible:llama' } });
  const room = chat([ben]);
  say(room, 'I have gout.');
  const { runId } = await turnIn(room);
  const tools = toolsOf(services, ben, { runId, conversationId: room });
  const given = tools('tasks.add', { title: 'Find a doctor for gout', for: mara, doneWhen: 'One is found' });
  await vi.waitFor(() => expect(services.security.requests()).toHaveLength(1), 20_000);
  const [request] = services.security.requests();
  expect(JSON.stringify(request)).toContain('hand this on to Mara');
  services.security.answer(request!.id, 'decline');
  expect((await given).isError).toBe(true);
  expect(services.tasks.openFor(mara)).toEqual([]);
});

test('in a group, too, no model elsewhere reads the lines for which one at home was picked', async () => {
  const company = await withHomeAndCloud();
  const { services, mara, ben, chat, say, turnIn } = company;
  for (const id of [mara, ben]) services.agents.update(id, { modelPolicy: { prefer: ['compatible:cloud'] } });
  const room = chat([mara, ben]);
  say(room, '@Ben I have gout, homeqline.', { model: 'compatible:llama' });
  const told = await turnIn(room);
  expect(told.model).toBe('llama');
  await told.end('Eat no offal, homeqanswer.');

  say(room, '@Mara How is the weather?', { model: 'auto' });
  const along = await turnIn(room);
  expect([services.runs.get(along.runId)?.agentId, along.model, wordsIn(along.input)]).toEqual([
    mara,
    'llama',
    ['homeqanswer', 'homeqline'],
  ]);
  await along.end('Rain.');

  say(room, '@Mara And tomorrow?', { model: 'auto' });
  const { runId, model, system, input, history, end } = await turnIn(room);
  const read = await toolsOf(services, mara, { runId, conversationId: room })('chat.read');
  expect([model, wordsIn([system, input, history, read])]).toEqual(['cloud', []]);
  await end('Sun.');
});

test('another PC, which does not know the picked model, takes its lines for told at home too', async () => {
  const { services, mara, ben, chat, say } = await withHomeAndCloud();
  const room = chat([mara, ben]);
  say(room, '@Ben I have gout.', { model: 'compatible:llama' });
  const line = services.chats.messages(room).find(({ authorKind }) => authorKind === 'human')!;
  const { modelHint } = line.meta;
  const there = (hint: object) => ({
    ...line,
    meta: { modelHint: { ...modelHint, modelId: 'compatible:theirs', ...hint } },
  });
  expect(isNearbyLine(services, mara, there({}))).toBe(true);
  expect(isNearbyLine(services, mara, there({ free: true }))).toBe(false);
});

test('what an agent at home writes elsewhere, where others may take it further, is asked about', async () => {
  const company = await withHomeAndCloud();
  const { services, mara, ben, chat, say, turnIn } = company;
  services.agents.update(ben, { modelPolicy: { pin: 'compatible:llama' } });
  const [room, group] = [chat([ben]), chat([mara, ben])];
  const inGroup = () => services.chats.messages(group).filter(({ kind }) => kind === 'text').length;
  say(room, 'I have gout.');
  const { runId, end } = await turnIn(room);
  const sent = toolsOf(services, ben, { runId, conversationId: room })('chat.send', { to: group, text: 'Gout.' });
  await vi.waitFor(() => expect(services.security.requests()).toHaveLength(1), 20_000);
  expect(JSON.stringify(services.security.requests())).toContain('hand this on to Mara');
  services.security.answer(services.security.requests()[0]!.id, 'decline');
  expect((await sent).isError).toBe(true);
  await end(`<chat to="${group}">They have gout.</chat> Done.`);
  expect(inGroup()).toBe(0);

  // Whoever asks there is answered there.
  say(group, '@Ben How are you?');
  const asked = await turnIn(group);
  await asked.end(`<chat to="${group}">Well.</chat>`);
  await vi.waitFor(() => expect(inGroup()).toBe(2));
});

test('an agent that the owner moves from home to the cloud takes its work along', async () => {
  const company = await withHomeAndCloud();
  const { services, ben } = company;
  services.agents.update(ben, { modelPolicy: { pin: 'compatible:llama' } });
  const room = await toldBen(company, {});
  services.agents.update(ben, { modelPolicy: { pin: 'compatible:cloud' } });
  const { model, words } = await knows(company, room);
  expect(model).toBe('cloud');
  expect(words).toEqual(['homeqanswer', 'homeqline', 'homeqremind', 'homeqtask', 'homeqwhy']);
});
