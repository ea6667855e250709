import { expect, test, vi } from 'vitest';
import { askWording } from '../../../common/blocks/answers/ask-wording.ts';
import { uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import { securityOrigin } from '../../../common/records/is-request.ts';
import type { RepeatPreset } from '../../../common/tasks/todo-repeat.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { askingCompany, colour, reason } from '../../../tests/support/asking-company.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { ingestBlockTodos } from '../../org/chat-blocks/block-todos.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { saidToTurn } from '../../turns/reader/turn-reader.ts';
import { runAsCaller } from '../../visibility/caller.ts';
import { changeWidget } from './change-widget.ts';
import { postAskLine } from './post-ask-line.ts';
import { removeOwnTodo } from './remove-own-todo.ts';
import { noteTypedOn } from './typed-answer.ts';

const confirm = { type: 'confirm', instructions: 'Sign the lease today', confirmLabel: 'Signed', todo: true };
const secret = { type: 'form', title: 'The login for the shop', fields: [{ name: 'key', kind: 'secret' }] };
const size = { id: 'size', question: 'Which size for the flyers?', options: ['A4', 'A5'] };
const hall = { type: 'choice', question: 'Which hall shall I book?', options: ['Foundry', 'Dock'], todo: false };
const seats = { type: 'form', title: 'The hall', fields: [{ name: 'seats' }], todo: true };
const water = { type: 'timer', label: 'Water the plants', at: 'in 1 hour', repeat: 'daily' };

test.each([
  ['an important ask', { ...colour, todo: undefined, important: true }, reason, [{ priority: 1 }]],
  ['a timer', water, '', [{ title: 'Water the plants', at: Date.UTC(2026, 2, 2, 10) }]],
  [
    'a due time',
    { ...colour, due: 'in 2 hours', why: 'Why' },
    reason,
    [{ at: Date.UTC(2026, 2, 2, 11), notes: `Why\n\n${reason}` }],
  ],
  ['a due time that no calendar shows', { ...colour, due: 'in 99999999999999 days' }, reason, [{ priority: 0 }]],
  [
    'a long text',
    colour,
    `${'x'.repeat(998)} yz`,
    [{ notes: `${'x'.repeat(998)} \n[… 2 more characters in the message that asks this]` }],
  ],
  [
    'a repeat that only later versions know',
    { ...water, repeat: 'monthly' },
    '',
    [{ at: Date.UTC(2026, 2, 2, 10), notes: 'Not known here: repeat "monthly".' }],
  ],
  ['a plain ask', { ...colour, todo: undefined, due: 'tomorrow' }, reason, []],
  ['an ask that declines a to-do', { ...water, todo: false }, reason, []],
  ['an ask without a reason', { ...colour, question: 'Blue?' }, '', [{ title: 'Blue?' }]],
])('the to-dos of a line with %s', async (_, block, text, todos) => {
  const { services, ask } = await askingCompany();
  ingestBlockTodos(services, ask([block], text));
  expect(services.tasks.todos()).toMatchObject(todos);
});

const worded = [
  colour,
  confirm,
  seats,
  { type: 'approve', action: 'Pay the printer', amount: { value: 12.5, currency: 'EUR' }, risk: 'low' },
  { type: 'checklist', items: ['Milk', { text: 'Eggs', done: true }] },
  water,
  { type: 'record', mode: 'audio', script: 'Hello', maxSeconds: 9 },
  { type: 'upload', label: 'The logo', accept: ['.svg'] },
  { type: 'review', src: 'flyer.pdf', options: ['Fine', 'Again'] },
];

test.each(worded)('an answer to $type is for the words that were read', async (block) => {
  const { services, ask } = await askingCompany();
  const options = { ...block, id: 'one', todo: true };
  const line = ask([options]);
  const [todo] = services.tasks.todos();
  const read = uiBlockAt(line.body, 0)!;
  const answer = (wording?: string) =>
    services.tasks.answer({ messageId: line.id, blockIndex: 0, answer: { done: true }, by: humanId, wording });
  // Its line and its to-do say the same, or no answer would be taken.
  expect(askWording(todo!.widget!)).toBe(askWording(read));

  ask([{ ...options, title: 'All of it' }]);
  expect(() => answer(askWording(read))).toThrow('The question was changed meanwhile');
  answer(askWording(services.tasks.require(todo!.id).widget!));
});

test('a question of a later version is answered from its line, too', async () => {
  const { services, ask } = await askingCompany();
  const line = ask([{ ...colour, upTo: 2 }]);
  const [todo] = services.tasks.todos();
  const later = services.tasks.mutate(todo!.id, (task) => {
    task.widget = { ...task.widget, upTo: 2 };
  });
  services.tasks.emit(later);
  const wording = askWording(uiBlockAt(line.body, 0)!);
  services.tasks.answer({ messageId: line.id, blockIndex: 0, answer: 'b', by: humanId, wording });
  expect(services.tasks.require(todo!.id).status).toBe('done');
});

test('an agent cannot write another question above the answer', async () => {
  const { services, ask, ben } = await askingCompany();
  const edit = (messageId: string, text: string) => toolsOf(services, ben)('chat.edit', { messageId, text });
  for (const todo of [true, undefined]) {
    const line = ask([{ ...colour, id: `one ${todo}`, todo }]);
    const body = line.body.replace('Which colour', 'Which price');
    expect((await edit(line.id, line.body.replace('flyers?', 'posters?'))).isError).toBe(false);
    services.tasks.answer({ messageId: line.id, blockIndex: 0, answer: 'b', by: humanId });
    expect((await edit(line.id, body)).text).toContain('was answered');
    const said = services.chats.requireMessage(line.id).body;
    expect((await edit(line.id, said.replace(reason, 'By noon.'))).isError).toBe(false);
  }
});

test('what an agent asks when it writes its line anew is asked on the list, too, and can be answered', async () => {
  const { services, ask, ben, answers } = await askingCompany();
  const call = toolsOf(services, ben);
  const line = ask([colour], `${reason}\n\n\`\`\`app todo\n<p>Hi</p>\n\`\`\``);
  const [first] = services.tasks.todos();
  services.tasks.ingestBlocks(line, []);
  const edit = (text: string) => call('chat.edit', { messageId: line.id, text });
  const other = line.body.replace('flyers?', 'posters?');
  const added = `${other}\n\n\`\`\`ui\n${JSON.stringify({ ...size, type: 'choice', todo: true })}\n\`\`\``;
  expect(await edit(added)).toMatchObject({ isError: false });
  expect(
    services.tasks
      .todos()
      .map(({ title }) => title)
      .sort(),
  ).toEqual(['Mini-app', 'Which colour for the posters?', 'Which size for the flyers?']);

  expect((await edit('Never mind.')).text).toContain('still waits for its answer');
  const deleted = ask([{ ...colour, id: 'price', question: 'Which price for the flyers?' }]);
  const { id: price } = services.tasks.todos().find(({ messageId }) => messageId === deleted.id)!;
  expect((await call('chat.delete', { messageId: deleted.id })).text).toContain(`(${price}). If I need no answer`);
  const wording = askWording(uiBlockAt(services.chats.requireMessage(line.id).body, 1)!);
  services.tasks.answer({ messageId: line.id, blockIndex: 1, answer: 'b', by: humanId, wording });
  expect([services.tasks.require(first!.id).status, answers()]).toEqual(['done', ['Blue']]);
});

test('a to-do that was put off stays so while its agent corrects the words, until these name another time', async () => {
  const { services, ask, ben } = await askingCompany();
  const line = ask([water]);
  const { id } = services.tasks.todos()[0]!;
  const until = services.clock.now() + 5 * dayMs;
  services.tasks.snooze(id, until, services.clock.now());
  const timeAfter = async (from: string, to: string) => {
    const text = services.chats.requireMessage(line.id).body.replace(from, to);
    await toolsOf(services, ben)('chat.edit', { messageId: line.id, text });
    const { title, at } = services.tasks.require(id);
    return [title, at];
  };
  expect(await timeAfter('Water', 'Feed')).toEqual(['Feed the plants', until]);
  expect(await timeAfter('1 hour', '30 minutes')).toEqual(['Feed the plants', services.clock.now() + 30 * minuteMs]);
});

test('what a person has made of a question stays while its agent corrects the words, and a time that is taken out is gone', async () => {
  const { services, ask, ben } = await askingCompany();
  const line = ask([{ ...colour, due: 'in 2 hours' }, confirm]);
  const todoOf = (type: string) => services.tasks.todos().find(({ widget }) => widget?.type === type)!;
  const [choice, lease] = [todoOf('choice').id, todoOf('confirm').id];
  services.tasks.update(choice, { title: 'Flyers: Ann knows the colour' }, humanId);
  changeWidget(services, lease, { type: 'timer', repeat: 'weekly', by: humanId });
  const before = services.tasks.require(lease);
  const text = line.body.replace('for the flyers', 'for our flyers').replace('the lease', 'our lease');
  await toolsOf(services, ben)('chat.edit', { messageId: line.id, text: text.replace(/,"due":"[^"]*"/, '') });
  expect(services.tasks.require(choice)).toMatchObject({
    title: 'Flyers: Ann knows the colour',
    widget: { question: 'Which colour for our flyers?' },
  });
  expect(services.tasks.require(choice).at).toBeUndefined();
  expect(services.tasks.require(lease)).toMatchObject({
    title: 'Sign our lease today',
    widget: before.widget,
    at: before.at,
  });
});

test('a reason that an agent corrects or takes out beside its question is so on the list, too', async () => {
  const { services, ask, ben } = await askingCompany();
  const line = ask([colour]);
  const { id } = services.tasks.todos()[0]!;
  noteTypedOn(services, id, 'a-laptop', true);
  const notesAfter = async (text: string) => {
    await toolsOf(services, ben)('chat.edit', { messageId: line.id, text });
    return services.tasks.require(id).notes ?? '';
  };
  const later = reason.replace('noon', 'Monday');
  expect(await notesAfter(line.body.replace(reason, later))).toBe(later);
  expect(services.tasks.require(id).ledger.typedOn).toEqual(['a-laptop']);
  expect(await notesAfter(line.body.replace(reason, ''))).toBe('');
});

test('asking again moves the open to-do to the new line, and after its answer makes a new one', async () => {
  const { services, ask, answers } = await askingCompany();
  ask([colour]);
  const again = ask([{ ...colour, todo: undefined, question: 'Which colour, really?' }], '');
  ingestBlockTodos(services, again);
  expect(services.tasks.todos()).toMatchObject([
    { title: 'Which colour, really?', messageId: again.id, notes: reason },
  ]);
  expect(services.chats.messages(again.conversationId).at(-1)?.body).toContain(
    'the place of "Which colour for the flyers?"',
  );

  const id = services.tasks.todos()[0]!.id;
  services.tasks.update(id, { notes: `${reason}\n\nAsk Ann first.` }, humanId);
  const last = ask([{ ...colour, todo: undefined }], 'The printer waits.');
  ingestBlockTodos(services, last);
  expect(services.tasks.require(id).notes).toMatch(/^(?=.*The printer waits\.)(?=.*Ask Ann first\.)/s);
  services.tasks.answer({ messageId: last.id, blockIndex: 0, answer: 'b', by: humanId });
  services.tasks.answer({ messageId: ask([colour]).id, blockIndex: 0, answer: 'r', by: humanId });
  expect(answers()).toEqual(['Blue', 'Red']);
  expect(services.tasks.list({ status: ['done'] })).toHaveLength(2);
});

test('an ask goes to the colleague who wrote last while they are there and work with the agent, a secret never', async () => {
  const { services, ask, say, chatId, ann } = await askingCompany();
  say(chatId, 'Over to me', { authorId: ann });
  ask([confirm, secret]);
  services.people.save({ id: ann, scopes: { spaces: [] } });
  ask([water]);
  services.people.save({ id: ann, scopes: { spaces: 'all' } });
  services.chats.setMembers(chatId, { remove: [ann] }, humanId);
  ask([colour]);
  expect(services.tasks.todos(9, ann).map(({ widget }) => widget?.type)).toEqual(['confirm']);
  expect(
    services.tasks
      .todos()
      .map(({ widget }) => widget?.type)
      .sort(),
  ).toEqual(['choice', 'form', 'timer']);
});

test("a line's ask and mini-app join the open quest of its task", async () => {
  const { services, ask, ben } = await askingCompany();
  const quest = services.tasks.create({ title: 'Launch', kind: 'quest', assigneeId: ben, createdBy: humanId });
  const step = services.tasks.create({ title: 'Logo', parentId: quest.id, assigneeId: ben, createdBy: ben });
  const line = ask([colour], `${reason}\n\n\`\`\`app todo permissions="camera gps"\n<p>Hi</p>\n\`\`\``, step.id);
  expect(services.tasks.ingestBlocks(line, [])).toMatchObject([
    { title: 'Mini-app', widget: { type: 'app', messageId: line.id, index: 0, permissions: ['camera'] } },
  ]);
  expect(services.tasks.todos().map(({ parentId }) => parentId)).toEqual([quest.id, quest.id]);
});

test('an answer stands in the chat until it is taken back, and so does the next one', async () => {
  const { services, ask, answers } = await askingCompany();
  const block = { messageId: ask([colour]).id, blockIndex: 0, by: humanId };
  const stood = ['b', 'r', { declined: true }].map((answer) => {
    const todo = services.tasks.answer({ ...block, answer })!;
    const now = answers();
    services.clock.advance(1);
    services.tasks.undo(todo.id, humanId);
    return now;
  });
  expect([stood, answers()]).toEqual([[['Blue'], ['Red'], ["I can't do this."]], []]);
});

test.each(['b', { declined: true }])(
  'an answer (%j) whose wake cannot be stored leaves the to-do open and no line',
  async (answer) => {
    const { services, ask, answers } = await askingCompany();
    const line = ask([colour]);
    vi.spyOn(services.wakes, 'wake').mockImplementation(() => {
      throw new Error('disk full');
    });
    expect(() => services.tasks.answer({ messageId: line.id, blockIndex: 0, answer, by: humanId })).toThrow(
      'disk full',
    );
    expect([services.tasks.todos().length, answers()]).toEqual([1, []]);
  },
);

test('a repeating timer counts each answer once, moves on, and wakes its agent only the first time', async () => {
  const { services, ask, answers, ben } = await askingCompany();
  ask([water]);
  const { id, at = 0 } = services.tasks.todos()[0]!;
  const wake = vi.spyOn(services.wakes, 'wake');
  for (const clientId of ['a', 'b', 'b', 'c']) services.tasks.answer({ taskId: id, answer: {}, by: humanId, clientId });
  expect(services.tasks.get(id)).toMatchObject({ status: 'open', at: at + 3 * dayMs, ledger: { doneCount: 3 } });
  expect(answers()).toEqual(['Done', 'Done', 'Done']);
  expect(wake.mock.calls).toMatchObject([[{ agentId: ben }]]);

  expect(services.tasks.undo(id, humanId)).toMatchObject({ status: 'open', at: at + 2 * dayMs });
  services.tasks.answer({ taskId: id, answer: {}, by: humanId, clientId: 'd' });
  expect(services.tasks.get(id)).toMatchObject({ at: at + 3 * dayMs });
  expect(answers()).toHaveLength(3);

  expect(services.tasks.stopRepeating(id, humanId)).toMatchObject({
    status: 'done',
    result: { summary: 'Stopped repeating' },
  });
  expect(() => services.tasks.stopRepeating(id, humanId)).toThrow('This to-do does not repeat.');
});

test('a press on a repeating to-do that was ticked elsewhere meanwhile skips no day', async () => {
  const { services, ask } = await askingCompany();
  ask([water]);
  const { id, at = 0 } = services.tasks.todos()[0]!;
  for (const doneCount of [0, 0, 1, 0]) services.tasks.answer({ taskId: id, answer: {}, by: humanId, doneCount });
  expect(services.tasks.get(id)).toMatchObject({ at: at + 2 * dayMs, ledger: { doneCount: 2 } });
});

test.each([
  ['a to-do', colour],
  ['an ask in a line alone', { ...colour, todo: false }],
])('%s takes one answer, and refuses another from a second window', async (_, block) => {
  const { services, ask, answers } = await askingCompany();
  const { id: messageId } = ask([block]);
  const answer = (choice: string, clientId: string) =>
    services.tasks.answer({ messageId, blockIndex: 0, answer: { choice }, by: humanId, clientId });
  answer('b', 'first');
  answer('b', 'first');
  answer('b', 'second');
  expect(() => answer('r', 'third')).toThrow('This was answered already: Blue');
  expect(answers()).toEqual(['Blue']);
});

test.each([
  ['any text closes the one ask', [confirm, water], humanId, 'Not yet', ['confirm']],
  ['an offered word picks among several', [confirm, colour], humanId, ' BLUE ', ['choice']],
  [
    'one that several offer closes none',
    [
      { ...colour, important: true },
      { ...confirm, confirmLabel: 'Blue' },
    ],
    humanId,
    'Blue',
    [],
  ],
  ['other words close none of several', [confirm, colour], humanId, 'Green', []],
  ['what the question beside it offers answers that alone', [seats, hall], humanId, 'Dock', []],
  ["somebody else's reply closes nothing", [confirm], 'per_ann00000', 'Signed', []],
])('a typed reply: %s', async (_, blocks, authorId, body, closed) => {
  const { services, ask, say, chatId } = await askingCompany();
  say(chatId, body, { authorId, replyTo: ask(blocks).id });
  const result = { answer: { text: body.trim() } };
  expect(services.tasks.list({ status: ['done'] })).toMatchObject(closed.map((type) => ({ widget: { type }, result })));
});

test('what an agent asks in a colleague’s own chat is theirs to answer, though they have not spoken there yet', async () => {
  const { services, ben, ann, say } = await askingCompany();
  const own = openDirectChat(services, ann, ben)!;
  const body = [reason, ...[hall, seats].map((block) => `\`\`\`ui\n${JSON.stringify(block)}\n\`\`\``)].join('\n\n');
  const line = say(own, body, { authorId: ben, deliver: false });
  ingestBlockTodos(services, line);
  expect(services.tasks.todos(9, ann)).toMatchObject([{ title: 'The hall' }]);
  const said = say(own, 'Dock', { authorId: ann, replyTo: line.id });
  expect(services.chats.message(said.id)?.meta.answer).toMatchObject({ summary: 'Dock' });
});

test.each([
  ['own words answer the question', ['The blue ones, please'], ['choice']],
  ['a question back leaves it open until the answer', ['What does blue cost?', 'Then blue'], ['choice']],
  ['what follows on the answer is none', ['Blue', 'Order pens too'], ['choice'], [colour, { ...colour, ...size }]],
  ['what is to be done stays until it is said in its word', ['One moment'], [], [confirm]],
  ['that word', ['signed'], ['confirm'], [confirm]],
  ['a file or a secret cannot be said', ['Later'], [], [secret]],
])('typed without a reply mark: %s', async (_, lines, closed, blocks: object[] = [colour]) => {
  const { services, ask, say, chatId } = await askingCompany();
  ask(blocks);
  for (const line of lines) {
    services.clock.advance(1);
    say(chatId, line);
  }
  expect(services.tasks.list({ status: ['done'] })).toMatchObject(closed.map((type) => ({ widget: { type } })));
});

test.each([
  ['And buy stamps.', 'open', ''],
  ['Yes', 'done', '(taken as the answer to my ask "Pay the rent?"'],
])('after another answer was pressed, "%s" leaves an ask %s, and the asker reads so', async (body, status, note) => {
  const { services, ask, say, chatId, ben } = await askingCompany();
  ask([colour, { type: 'approve', action: 'Pay the rent?', todo: true }]);
  const todoOf = (type: string) => services.tasks.list().find(({ widget }) => widget?.type === type)!;
  services.clock.advance(1);
  services.tasks.answer({ taskId: todoOf('choice').id, answer: { choice: 'Blue' }, by: humanId });
  services.clock.advance(1);
  const { id } = say(chatId, body);
  const [read = ''] = messageLines(lineContext(services, ben), saidToTurn([services.chats.requireMessage(id)])).lines;
  expect([todoOf('approve').status, read.includes('(taken as'), read]).toEqual([
    status,
    note !== '',
    expect.stringContaining(note),
  ]);
});

test.each([
  ['its option', ['Dock'], 'Dock'],
  ['other words', ['Whichever is free'], undefined],
  ['its option, after other words', ['Good morning', 'Dock'], undefined],
  ['its option, after a question back', ['What does it cost?', 'dock'], 'dock'],
  ['its option, though a to-do takes any words', ['Dock'], 'Dock', colour],
  ['an option of two', ['Dock'], undefined, { ...hall, id: 'other' }],
])('a question that is no to-do, answered by %s', async (_, lines, summary, ...others: object[]) => {
  const { services, ask, say, chatId } = await askingCompany();
  const { id: messageId } = ask([hall, ...others]);
  const state = async () => (await callMethod(services, 'blocks.state', { messageId, blockIndex: 0 })).state;
  services.clock.advance(1);
  say(chatId, 'Foundry', { authorId: 'per_ann00000' });
  const said = lines.map((line) => say(chatId, line)).at(-1);
  expect(await state()).toEqual(summary ? { answered: true, summary } : null);
  expect(services.tasks.list({ status: ['done'] })).toEqual([]);
  services.chats.removeMessage(said!.id, humanId);
  expect(await state()).toBeNull();
});

test('a bare yes to two open questions is asked about, unless it is a reply to one', async () => {
  const { services, ask, say, chatId } = await askingCompany();
  const approve = (action: string) => ({ type: 'approve', action, todo: true });
  const done = () => services.tasks.list({ status: ['done'] }).map(({ title }) => title);
  const hotel = ask([approve('Book the hotel in Oslo?')]);
  ask([approve('Cancel the old insurance?')]);
  services.clock.advance(1);
  say(chatId, 'Yes, please');
  const which = 'Which one? "Yes, please" may answer "Book the hotel in Oslo?" and "Cancel the old insurance?".';
  expect([done(), services.chats.messages(chatId).at(-1)?.body]).toEqual([[], expect.stringContaining(which)]);

  say(chatId, 'Yes', { replyTo: hotel.id });
  expect(done()).toEqual(['Book the hotel in Oslo?']);
  services.clock.advance(1);
  ask([approve('Order the flyers?')]);
  ask([], 'The old ones are still here. Shall I throw them away?');
  say(chatId, 'yes');
  expect(services.chats.messages(chatId).at(-1)?.body).toContain('"Order the flyers?" and "Shall I throw them away?"');
  ask([{ ...approve('Sell the van?'), todo: false }]);
  say(chatId, 'yes');
  expect(services.chats.messages(chatId).at(-1)?.body).toContain('"Order the flyers?" and "Sell the van?"');
  expect(done()).toHaveLength(1);
});

test('however long the lines without a question are, the next words answer the ask above them at once', async () => {
  const { services, ask, say, chatId } = await askingCompany();
  ask([{ type: 'approve', action: 'Book the hotel in Oslo?', todo: true }]);
  services.clock.advance(1);
  for (let line = 0; line < 30; line++) ask([], 'a'.repeat(100_000));
  say(chatId, 'Yes');
  expect(services.tasks.todos()).toEqual([]);
});

test.each([
  // After "Order the flyers?" an agent has asked in plain words where the key is, or whether to throw the old ones away.
  ['Under the mat', 'Where is the key?', 0, false],
  ['Nein, danke', 'Shall I throw the old ones away?', 0, false],
  ['No.', 'Shall I throw the old ones away?', 0, true],
  ['Ja, gern', 'Shall I throw the old ones away?', 0, true],
  ['👍', 'Shall I throw the old ones away?', 0, true],
  ['No.', 'They are red.', 1, false],
  ['Not this week', 'They are red.', 1, false],
  ['Yes', 'Ann: Lunch at noon?', 0, true],
  ['(aloud) Yes', 'They are red.', 0, false],
])('"%s" after "%s" closes %i asks, and is asked about: %s', async (reply, since, closed, isAsked) => {
  const { services, ask, say, chatId, ann } = await askingCompany();
  ask([{ type: 'approve', action: 'Order the flyers?', todo: true }]);
  if (since.startsWith('Ann: ')) say(chatId, since.slice(5), { authorId: ann });
  else ask([], since);
  services.clock.advance(1);
  const meta = reply.startsWith('(aloud) ') ? { call: { id: 'call1' } } : undefined;
  say(chatId, reply.replace('(aloud) ', ''), { meta });
  const told = services.chats.messages(chatId).some(({ body }) => body.includes('Which one?'));
  expect([services.tasks.list({ status: ['done'] }).length, told]).toEqual([closed, isAsked]);
});

test('two asks of one line are two questions under one id, and each takes its own answer', async () => {
  const { services, ask } = await askingCompany();
  const approve = (action: string) => ({ type: 'approve', id: 'ok', action, todo: true });
  const { id: messageId } = ask([approve('Book the hotel in Oslo?'), approve('Cancel the old insurance?')]);
  expect(services.tasks.todos()).toHaveLength(2);
  services.tasks.answer({ messageId, blockIndex: 1, answer: { choice: 'No' }, by: humanId });
  expect(services.tasks.todos()).toMatchObject([{ title: 'Book the hotel in Oslo?' }]);
});

test('the agent reads below a bare yes that it answered neither question', async () => {
  const { services, mara, chat, say, next, pass } = await testTurns();
  const chatId = chat([mara]);
  say(chatId, 'Plan my trip, and look at my insurance.');
  const asks = ['Book the hotel in Oslo?', 'Cancel the old insurance?'].map(
    (action) => `\`\`\`ui\n${JSON.stringify({ type: 'approve', action, todo: true })}\n\`\`\``,
  );
  await (await next()).end(['I need two words from you, and go on at once.', ...asks].join('\n\n'));
  await pass(minuteMs);
  say(chatId, 'Yes');
  expect((await next()).text).toMatch(/Yes[\s\S]*Which one\? "Yes" may answer "Book the hotel/);
  expect(services.tasks.todos()).toHaveLength(2);
});

test.each([
  ['+phone', 'One moment, I ask Anna', []],
  ['+phone +pc -pc', 'One moment', []],
  ['+phone -phone', 'Four seats', ['form']],
  ['+lost', 'Four seats', ['form']],
  ['+phone', 'Blue', ['choice'], [seats, colour]],
  ['+phone', 'Blue', ['choice'], [colour]],
])(
  'while an answer is typed (%s), the words "%s" close %j',
  async (typed, words, closed, blocks: object[] = [seats]) => {
    const { services, ask, say, chatId } = await askingCompany();
    const { id: messageId } = ask(blocks);
    services.pcs.store.upsert(testDevice('lost', { kind: 'phone', status: 'revoked', revokedAt: 1 }));
    for (const [sign, ...device] of typed.split(' '))
      noteTypedOn(services, { messageId, blockIndex: 0 }, device.join(''), sign === '+');
    say(chatId, words);
    expect(services.tasks.list({ status: ['done'] })).toMatchObject(closed.map((type) => ({ widget: { type } })));
    say(chatId, 'Four seats', { replyTo: messageId });
    expect(services.tasks.todos()).toEqual([]);
  },
);

test("an ask made without a line is shown and answered in its task's room", async () => {
  const { services, ben, woken } = await askingCompany();
  const create = (notes: string) => services.tasks.create({ title: 'Sign', notes, widget: confirm, createdBy: ben }).id;
  const [shown, unshown] = [create('See:\n```\nopen fence'), create('')];
  const line = postAskLine(services, shown, ben);
  expect(line).toMatchObject({ conversationId: shown, body: expect.stringMatching(/^```ui/) });
  expect(postAskLine(services, shown, ben)).toBeUndefined();

  expect(services.tasks.answer({ messageId: line?.id, blockIndex: 0, answer: {}, by: humanId })).toMatchObject({
    id: shown,
    status: 'done',
  });
  services.tasks.answer({ taskId: unshown, answer: { note: 'At noon' }, by: humanId });
  expect(services.chats.messages(unshown).at(-1)).toMatchObject({ kind: 'answer', body: 'Signed\nAt noon' });
  expect(woken()).toEqual({ Ben: 'message message' });
  expect(() => removeOwnTodo(services.tasks, unshown, humanId)).toThrow('Only to-dos you added can be removed.');
});

test('a to-do that is made to repeat begins when its title says, else at a day start that its repeat names', async () => {
  const { services } = await askingCompany();
  services.settings.update({ profile: { timezone: 'UTC' } });
  const saturday = Date.UTC(2026, 2, 7, 16);
  services.clock.advance(saturday - services.clock.now());
  const starts = (title: string, repeat: RepeatPreset) => {
    const { id } = services.tasks.create({ title, createdBy: humanId });
    const { at = 0 } = services.tasks.changeWidget(id, { type: 'timer', repeat, by: humanId });
    return new Date(at).toISOString().slice(0, 16);
  };
  expect(starts('Stretch', 'daily')).toBe('2026-03-08T08:00');
  expect(starts('Stretch', 'weekdays')).toBe('2026-03-09T08:00');
  expect(starts('Order yeast every Friday at 9', 'weekly')).toBe('2026-03-13T09:00');
  expect(starts('Pay Ann every Friday', 'weekly')).toBe('2026-03-13T08:00');
  expect(starts('Check the dough every day at 11', 'weekdays')).toBe('2026-03-09T11:00');
  expect(starts('File the taxes by 31 May', 'daily')).toBe('2026-03-08T08:00');
});

test('snoozing keeps to its bounds, and only a timer repeats', async () => {
  const { services } = await askingCompany();
  const { id } = services.tasks.create({ title: 'Stretch', createdBy: humanId });
  expect(() => services.tasks.changeWidget(id, { type: 'confirm', repeat: 'daily', by: humanId })).toThrow(
    'Only a timer repeats.',
  );

  const now = services.clock.now();
  for (const ahead of [minuteMs - 1, 30 * dayMs + 1, Number.NaN])
    expect(() => services.tasks.snooze(id, now + ahead)).toThrow('Snooze for');
  expect(services.tasks.snooze(id, now + minuteMs).at).toBe(now + minuteMs);
});

test('a security request is answered by a person alone, waits for the PC that asked, and is dropped when nobody does', async () => {
  const answer = vi.fn();
  const { services, ben, ann } = await askingCompany({ security: { answer } });
  const widget = { type: 'choice', question: 'Allow?', options: ['once', 'decline'] };
  const { id } = services.tasks.create(
    { title: 'Allow?', widget, createdBy: systemId, origin: securityOrigin },
    { clientId: 'apr:req' },
  );
  const give = (given: unknown) => () => services.tasks.answer({ taskId: id, answer: given, by: humanId });

  expect(give('yes')).toThrow("Answer with one of the request's options.");
  await expect(runAsCaller(callers.agent(ben), give('once'))).rejects.toMatchObject({ code: 'forbidden' });
  await expect(runAsCaller(callers.script, give('once'))).rejects.toMatchObject({ code: 'forbidden' });
  await runAsCaller(callers.colleague(ann), give({ choice: 'setting' }));
  await runAsCaller(callers.phone, give({ choices: [' Place '] }));
  await runAsCaller(callers.window, give({ declined: true }));
  expect(answer.mock.calls.map(([id, choice]) => [id, choice])).toEqual([
    ['req', 'once'],
    ['req', 'place'],
    ['req', 'decline'],
  ]);

  answer.mockImplementation(() => {
    throw new OstrelError('not_found', 'This request is no longer waiting.');
  });
  const press = () => callMethod(services, 'tasks.finish', { id, answer: { choice: 'once' } }, callers.window);
  services.pcs.store.upsert(testDevice('laptop'));
  await expect(press()).rejects.toThrow('The PC that asked is not reachable right now');
  const work = services.tasks.create({ title: 'Export', assigneeId: ben, dependsOn: [id], createdBy: ben }).id;
  const card = callMethod(services, 'tasks.answerCard', { ids: [id, work], choice: 'once' }, callers.window);
  await expect(card).rejects.toThrow('The PC that asked is not reachable right now');
  expect([id, work].map((one) => services.tasks.get(one)?.status)).toEqual(['open', 'waiting']);
  services.pcs.store.patch('laptop', { status: 'revoked' });
  expect(await press()).toMatchObject({ status: 'dropped', result: { summary: 'No longer waiting' } });
  expect(services.tasks.get(work)?.status).toBe('open');
});
