import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { appSource, chatOrigin, origins } from '../../../common/origin.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { WakeRequest } from '../../tasks/wakes/wake.ts';
import { wordsFor } from '../../visibility/whose-words.ts';

/** Ben with the owner alone, with the owner and Theo, and with Theo alone. */
async function bensChats() {
  const company = await testTurns();
  const { services, chat, ben, theo } = company;
  services.agents.update(theo, { status: 'paused' });
  const chats = { own: chat([ben]), group: chat([ben, theo]), pair: openDirectChat(services, ben, theo) };
  const wake = (request: Omit<WakeRequest, 'agentId' | 'wokenBy'>, by: string[] = []) =>
    services.wakes.wake({ agentId: ben, wokenBy: wordsFor(by), ...request });
  const remind = (note: { conversationId: string; taskId?: string }) =>
    services.scheduler.create({
      ownerId: ben,
      kind: 'reminder',
      title: 'The cake!',
      spec: { at: services.clock.now() + 4 * minuteMs },
      ...note,
    });
  const task = (createdBy: string, chatId?: string) =>
    services.tasks.create({
      title: 'Bake',
      assigneeId: ben,
      createdBy,
      origin: chatId ? chatOrigin(chatId) : undefined,
    }).id;
  return { ...company, chats, wake, remind, task };
}

type Begin = (company: Awaited<ReturnType<typeof bensChats>>) => unknown;

// biome-ignore format: a table
const cases: [string, Begin, string][] = [
  ['a line of the person', ({ say, chats }) => say(chats.own, 'Hello'), 'own'],
  ['a line in a group that names it', ({ say, chats }) => say(chats.group, '@Ben?'), 'group'],
  ['a line in a group that names no one', ({ say, chats }) => say(chats.group, 'Who?'), 'nobody; nobody'],
  ['a quiet line of the person', ({ say, chats }) => say(chats.own, 'By the way', { silent: true }), 'own, silent'],
  ["a colleague's mention", ({ say, chats, theo }) => say(chats.group, '@Ben?', { authorId: theo }), 'group for Theo'],
  ["a colleague's line to it alone", ({ say, chats, theo }) => say(chats.pair, 'Ben?', { authorId: theo }), 'pair'],
  ['a note set in a chat', ({ remind, chats }) => remind({ conversationId: chats.own }), 'own'],
  ['a note on a task, set in a chat', ({ remind, task, chats }) => remind({ conversationId: chats.own, taskId: task('human') }), 'task for the owner; own'],
  ["the person's task", ({ task }) => task(humanId), 'task for the owner'],
  ["a colleague's task", ({ task, theo }) => task(theo), 'task, silent'],
  ['a result for a task that a person asked for in a chat', ({ wake, task, chats, ben }) => wake({ reason: 'child', taskId: task(ben, chats.own) }), 'own'],
  ['a result for a task that a colleague asked for', ({ wake, task, chats, ben }) => wake({ reason: 'child', taskId: task(ben, chats.pair) }), 'task, silent'],
  ['a result for a chat', ({ wake, chats }) => wake({ reason: 'child', conversationId: chats.own }), 'own'],
  ['a block that was held', ({ wake, chats }) => wake({ reason: 'message', conversationId: chats.own, note: 'It was held.' }), 'own'],
  ['a check-in', ({ wake, chats }) => wake({ reason: 'schedule', conversationId: chats.own, origin: origins.checkIn }), 'own, silent'],
  ['a look of its own at all its work', ({ wake }) => wake({ reason: 'schedule', note: 'Good morning' }), 'nobody'],
];

test.each(cases)('%s: the closing words go where the agent was told', async (_, begin, expected) => {
  const company = await bensChats();
  const { services, chats, ben, pass, next, attempts, heard } = company;
  begin(company);
  const lines = heard('message.created');
  const placeOf = (line = lines.find(({ authorId }) => authorId === ben)) => {
    if (!line) return 'nobody';
    const chat = Object.entries(chats).find(([, id]) => id === line.conversationId)?.[0] ?? 'task';
    const people = line.mentions.map((id) => ` for ${services.agents.get(id)?.name ?? 'the owner'}`);
    return [chat, ...people, line.silent ? ', silent' : ''].join('');
  };
  const places: string[] = [];
  for (let looks = 0; looks < 3; looks++, await pass(3 * minuteMs)) {
    if (attempts.length === 0) continue;
    const { system, end } = await next();
    lines.length = 0;
    await end('Said <idle/>');
    const place = placeOf();
    expect(system.volatile).toContain(place === 'nobody' ? 'Nobody hears my closing text' : 'My closing text goes');
    places.push(place);
  }
  expect(places.join('; ')).toBe(expected);
  expect(services.log.problems()).toEqual([]);
});

test.each([
  ['a mail', appSource('shop'), /goes to \S+ and stands in our chat about this mailbox/],
  ['a colleague', 'ann', /what Ann can read\. A to-do reaches everybody else\.$/m],
])('a turn for %s, which sees no list of chats, learns how it reaches the owner', async (_, by, expected) => {
  const { services, wake, next, ben, ann } = await bensChats();
  openDirectChat(services, ben, humanId);
  wake({ reason: 'event', note: 'News' }, [by === 'ann' ? ann : by]);
  expect((await next()).system.volatile).toMatch(expected);
});

test('what an agent told the owner from a turn for others is known to it when they come back to it', async () => {
  const { chat, ben, ann, wake, say, next } = await bensChats();
  const room = chat([ben], { people: [ann] });
  say(room, 'Good morning');
  await (await next()).end('Good morning!');
  wake({ reason: 'event', note: 'A call' }, [ann]);
  await (await next()).end(`<chat to="${room}">Tom offers tea.</chat>`);
  for (const isTold of [true, false]) {
    say(room, 'How much?');
    const turn = await next();
    expect(turn.text.includes('Tom offers tea.')).toBe(isTold);
    expect(turn.text).not.toContain('Good morning');
    await turn.end('79 euros');
  }
});

test('an agent whose note is due learns that a plain answer would ring nobody', async () => {
  const { remind, say, chats, pass, next } = await bensChats();
  say(chats.own, 'Remind me of the cake');
  const asked = await next();
  await asked.end('I will. <idle/>');
  remind({ conversationId: chats.own });
  await pass(4 * minuteMs);
  const due = await next();
  expect([asked, due].map(({ system }) => system.volatile.includes('with `push`'))).toEqual([false, true]);
});

test('a block that was held does not keep the plain answer after it back', async () => {
  const { chat, say, next, answers, ben } = await testTurns({
    engine: { steerConfirms: true, steer: async () => true },
  });
  const room = chat([ben]);
  say(room, 'Shall I take the train?');
  const turn = await next();
  say(room, 'Or the plane?');
  await settled();
  turn.onEvent({ type: 'text', delta: `<chat to="${room}">The train.</chat>` });
  await settled();
  await turn.end('The plane.');
  expect(answers(room).map(({ body }) => body)).toEqual(['The plane.']);
});

test('words that may answer a private line reach no group, and the agent writes them again', async () => {
  const { services, chat, say, next, answers, ben, theo } = await testTurns({ engine: { steer: async () => true } });
  const [group, own] = [chat([ben, theo]), chat([ben])];
  say(group, '@Ben, when is the party?');
  const turn = await next();
  say(own, 'What do we give Theo?');
  await settled();
  services.clock.advance(1);
  await turn.end('A bicycle.');
  const again = await next();
  expect(again.text).toMatch(/not posted: it may have answered .*"A bicycle\."/);
  await again.end(`<chat to="${group}">On Friday.</chat>`);
  expect([answers(group), answers(own)]).toMatchObject([[{ body: 'On Friday.' }], []]);
});

test.each([
  { who: 'the owner alone', isHeard: true },
  { who: 'a colleague too', isHeard: false },
])('an answer beside a block for somebody else, where $who reads: heard, or the agent learns of it', async (reads) => {
  const { chat, chats, ben, ann, say, next, pass, answers } = await bensChats();
  const room = chat([ben], { people: reads.isHeard ? [] : [ann] });
  say(room, 'What is the notice period?');
  await (await next()).end(`<chat to="${chats.pair}">Prepare the letter!</chat> Three months. <idle/>`);
  expect(answers(room).map(({ body }) => body)).toEqual(reads.isHeard ? ['Three months.'] : []);
  await pass(minuteMs);
  if (!reads.isHeard) expect((await next()).text).toContain('reached nobody');
});

test.each([
  ['It cost 90 euros.', true],
  ['<idle/>', false],
])('who writes %j beside a block to the same chat is told of what reached nobody: %s', async (beside, isTold) => {
  const { chats, say, next, answers } = await bensChats();
  say(chats.own, 'Is it paid?');
  await (await next()).end(`<chat to="${chats.own}">It is.</chat> ${beside}`);
  expect(answers(chats.own).map(({ body }) => body)).toEqual(['It is.']);
  say(chats.own, 'Good. What else?');
  expect((await next()).text.includes('reached nobody: that chat got the block alone')).toBe(isTold);
});
