import { expect, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';

const says = (delta: string): EngineEvent => ({ type: 'text', delta });
const calls = (name: string, own = false, args = {}): EngineEvent => ({
  type: 'tool_start',
  callId: name,
  name,
  args,
  own,
});
const answered: EngineEvent = { type: 'answered' };

// biome-ignore format: a table
const cases: [string, EngineEvent[], string, string | undefined][] = [
  ['an answer beside a note', [says('Three months.'), calls('memory.write')], 'I noted it.', 'Three months.\n\nI noted it.'],
  ['an answer beside the last call', [says('Three months.'), calls('memory.write')], '<idle/>', 'Three months.'],
  ['a remark before a search', [says('Let me look.'), calls('knowledge.find')], 'Three months.', 'Three months.'],
  ['a remark before a search by way of another tool', [says('Let me look.'), calls('tools.call', false, { name: 'files__read' })], 'Three months.', 'Three months.'],
  ['an answer that was looked up once more', [says('Three months.'), calls('knowledge.find')], '<idle/>', 'Three months.'],
  ["a coding agent's work", [says('First.'), calls('Edit', true), says('\n\nThen.'), calls('Write', true)], 'Done.', 'Then.\n\nDone.'],
  ["a coding agent's search", [says('Let me look.'), calls('Grep', true)], 'Done.', 'Done.'],
  ['an answer that begins like the words before a search', [says('Three months.'), calls('Grep', true)], 'Three months. See page 2.', 'Three months. See page 2.'],
  ["a note from a coding agent's script", [says('Three months.'), calls('exec', true, { source: 'text(await tools.memory__write({}))' })], 'I noted it.', 'Three months.\n\nI noted it.'],
  ["a search from a coding agent's script", [says('Let me look.'), calls('exec', true, { source: 'text(await tools.tools__call({"name":"chat.list"}))' })], 'One chat.', 'One chat.'],
  ['a whole answer, and a line that came in', [says('Three months.'), answered, says('\n\nLet me look.'), calls('knowledge.find')], 'On Monday.', 'Three months.\n\nOn Monday.'],
  ['a whole answer, and a call for a line that came in', [says('Three months.'), answered, calls('knowledge.find')], 'On Monday.', 'Three months.\n\nOn Monday.'],
  ['nothing to say', [calls('memory.write')], '<idle/>', undefined],
];

test.each(cases)('%s', async (_, events, closing, expected) => {
  const before = events.flatMap((event) => (event.type === 'text' ? event.delta : [])).join('');
  // Over a model's API the result is all that was written, with a coding agent what came after the last call.
  for (const result of [`${before}\n\n${closing}`, closing]) {
    const { services, chat, say, next, answers, ben } = await testTurns();
    const room = chat([ben]);
    say(room, 'What is the notice period?');
    const turn = await next();
    for (const event of [...events, says(`\n\n${closing}`)]) turn.onEvent(event);
    await turn.end(result);
    expect(answers(room).map(({ body }) => body)).toEqual(expected ? [expected] : []);
    expect(services.log.problems()).toEqual([]);
  }
});

test('what was said beside a note stays on show while the turn goes on', async () => {
  const { chat, say, next, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'What is the notice period?');
  const turn = await next();
  for (const event of [says('Three months.'), calls('memory.write')]) turn.onEvent(event);
  expect(answers(room)).toMatchObject([{ state: 'streaming', body: 'Three months.' }]);
});

test('after a block to the chat the closing words are heard too, unless they repeat it', async () => {
  const { chat, say, next, answers, ben } = await testTurns();
  const room = chat([ben]);
  for (const closing of ['Three months.', 'One moment.']) {
    say(room, 'What is the notice period?');
    const turn = await next();
    for (const event of [says(`<chat to="${room}">One moment.</chat>`), calls('knowledge.find')]) turn.onEvent(event);
    await turn.end(closing);
  }
  expect(answers(room).map(({ body }) => body)).toEqual(['One moment.', 'Three months.', 'One moment.']);
});

test('a line that comes in while the turn goes on stands between what was said before and its own answer', async () => {
  const { services, chat, say, next, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'What is the notice period?');
  const turn = await next();
  for (const event of [says('Three months.'), calls('memory.write')]) turn.onEvent(event);
  const { createdAt } = answers(room)[0]!;
  services.clock.now = () => createdAt + 1000;
  say(room, 'And her number?');
  turn.onEvent(says('555 0134.'));
  await turn.end('555 0134.');
  expect(answers(room)).toMatchObject([{ body: 'Three months.', meta: { begunAt: createdAt } }, { body: '555 0134.' }]);
});

test('what was said beside a note is heard though a reminder cuts the turn off', async () => {
  const { services, chat, say, next, pass, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'What is the notice period?');
  const cut = await next();
  const at = services.clock.now() + minuteMs;
  services.scheduler.create({
    ownerId: ben,
    kind: 'reminder',
    title: 'Medicine',
    conversationId: chat([ben]),
    spec: { at },
  });
  await pass(minuteMs);
  for (const event of [says('Three months.'), calls('memory.write')]) cut.onEvent(event);
  cut.onEvent({ type: 'tool_end', callId: 'memory.write', ok: true });
  await (await next()).end('Medicine! <idle/>');
  expect(answers(room)).toEqual([]);
  await (await next()).end('I noted it. <idle/>');
  expect(answers(room).map(({ body }) => body)).toEqual(['Three months.\n\nI noted it.']);
});

test('what was said beside a note is heard once, however often the app restarts before the turn is through', async () => {
  const { services, chat, say, next, restart, answers, ben } = await testTurns();
  const room = chat([ben]);
  say(room, 'What is the notice period?');
  const first = await next();
  for (const event of [says('Three months.'), calls('memory.write')]) first.onEvent(event);
  services.clock.advance(1000);
  await restart();
  const second = await next();
  expect(second.text).toContain('stands before what I write now ("Three months.")');
  second.onEvent(says('I noted it.'));
  services.clock.advance(1000);
  say(room, 'And her number?');
  for (const event of [calls('memory.write'), says('555 0134.')]) second.onEvent(event);
  services.clock.advance(1000);
  await restart();
  await (await next()).end('555 0134.');
  expect(answers(room).map(({ body }) => body)).toEqual(['Three months.\n\nI noted it.', '555 0134.']);
});
