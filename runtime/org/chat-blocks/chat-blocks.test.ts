import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { directChatIdOf } from '../chats/direct/open-direct-chat.ts';
import { messageIdFor } from '../chats/lines/message-id.ts';
import { ChatBlockDelivery, type DeliveryOptions } from './chat-block-delivery.ts';
import { parseChatBlocks } from './parse-chat-blocks.ts';

test.each<[string, boolean, object]>([
  [
    `a <chat to="x, y x" files='p q;r' push>B</chat> c`,
    false,
    { blocks: [{ to: ['x', 'y'], files: 'p q;r', level: 'push', unread: [], body: 'B' }], rest: 'a  c' },
  ],
  ['<chat to="push" quiet>B</chat>', false, { blocks: [{ level: 'quiet' }] }],
  ['<chat to="x" normal>B</chat>', false, { blocks: [{ level: 'normal', unread: [] }] }],
  [
    `<chat to=x file="a.pdf" push='yes' loud files=b.pdf>B</chat>`,
    false,
    { blocks: [{ unread: ['file', 'push', 'loud'] }] },
  ],
  ['`<chat to="x">`B</chat> <chat>C</chat>', true, { blocks: [] }],
  ['<chat to="x">A <chat to="y">B', false, { blocks: [], open: true }],
  ['<chat to="x">A <chat to="y">B</chat>', false, { blocks: [{ body: 'B' }], rest: '<chat to="x">A', open: false }],
  ['<chat to="x">A <chat to="y">B <IDLE>', true, { blocks: [{ body: 'A' }, { body: 'B' }], rest: '', idle: true }],
  ['Done. <idle />\n<idle></idle>\nBye', true, { rest: 'Done.\nBye', idle: true }],
  ['`<idle/>`\n```\n<idle/>\n```', true, { rest: '`<idle/>`\n```\n<idle/>\n```', idle: false }],
])('reads %j (final: %s)', (text, final, expected) => {
  expect(parseChatBlocks(text, { final })).toMatchObject(expected);
});

async function delivering(options: Partial<DeliveryOptions> = {}, engineListens = true) {
  const company = await testCompany();
  const { services, ben } = company;
  const room = company.chat([ben]);
  const runId = services.runs.start({ agentId: ben, trigger: 'message' }).id;
  const blocks = new ChatBlockDelivery(services, {
    agentId: ben,
    runId,
    readSoFar: () => new Map(),
    wakeOnHold: true,
    ...options,
  });
  const told: string[] = [];
  blocks.attach(async (text) => engineListens && told.push(text) > 0);
  const posted = async (chatId = room) => {
    await blocks.done();
    return services.chats.messages(chatId).filter((line) => line.runId === runId);
  };
  return {
    ...company,
    room,
    blocks,
    told,
    posted,
    block: (body: string, to = room) => `<chat to="${to}">${body}</chat>`,
  };
}

test('a block goes out when its last character has come, and not again with the whole answer', async () => {
  const { blocks, block, posted } = await delivering();
  const text = `${block('A')} and ${block('B')}`;
  for (const character of text.slice(0, -1)) blocks.text(character);
  expect(await posted()).toMatchObject([{ body: 'A' }]);
  blocks.text('>');
  blocks.segment(text, true);
  expect(await posted()).toMatchObject([{ body: 'A' }, { body: 'B' }]);
});

test('a member’s name leads into the 1:1 with them, which whoever writes there begins', async () => {
  const { services, blocks, block, posted, told, ben, ida } = await delivering();
  const call = toolsOf(services, ben);
  expect((await call('chat.read', { chatId: 'Ida' })).text).toBe('Chat Ida not found.');
  blocks.segment(`${block('Hello', 'Ida')} ${block('Hello?', 'Nobody')}`);
  await blocks.done();
  expect(told).toEqual([expect.stringContaining('I am no member of a chat Nobody')]);
  expect(await posted(directChatIdOf(services, ben, ida))).toMatchObject([{ body: 'Hello' }]);
  await call('chat.send', { to: 'Ida', text: 'How are you?' });
  expect((await call('chat.read', { chatId: 'Ida' })).text).toMatch(/Hello\n.*How are you\?$/);
});

test('the agent hears of every block that did not go out, and may write it again', async () => {
  const { services, chat, blocks, block, posted, told, room, ben, ida } = await delivering();
  const closed = chat([ida]);
  const both = block('Both', `${closed} ${room}`);
  blocks.segment(`${both} <chat to=“${room}”>Curly</chat> ${block('[ran shell: ls]')}`);
  expect(await posted()).toMatchObject([{ body: 'Both' }]);
  expect(told).toEqual([
    expect.stringContaining(`I am no member of a chat ${closed}`),
    expect.stringContaining('in straight quotes'),
    expect.stringContaining('only imitated a tool call'),
  ]);

  services.chats.setMembers(closed, { add: [ben] }, humanId);
  blocks.segment(both);
  blocks.text(`<chat to="${room}">Half`);
  blocks.cut();
  expect([await posted(), await posted(closed)]).toMatchObject([[{ body: 'Both' }], [{ body: 'Both' }]]);
  expect(blocks.notes.forNextTurn.at(-1)).toContain('was cut off when the turn ended');
});

test.each([true, false])(
  'a question that nobody can read is told once, with an engine that listens: %s',
  async (listens) => {
    const { blocks, block, posted, told, chat, ben } = await delivering({}, listens);
    const ask = '```ui\n{"type":"choice","id":"day","question":"Which day?"}\n```';
    blocks.text(`<chat to="${chat([ben])}, ${chat([ben])}">${ask}</chat>`);
    blocks.segment(block('Well?'));
    await posted();
    const all = [...told, ...blocks.notes.forNextTurn];
    expect(all).toEqual([expect.stringContaining('I send that block again, fixed')]);
  },
);

test('a block is held when others wrote meanwhile, until the agent insists', async () => {
  const { say, blocks, block, posted, told, room } = await delivering();
  for (let line = 1; line <= 7; line++) say(room, `Line ${line}`);
  blocks.text(block('Mine'));
  await blocks.done();
  blocks.segment(block('Mine'));
  expect(await posted()).toEqual([]);
  expect(told).toEqual([expect.stringMatching(/^\[chat delivery\] .* is held: .*\(\+2 earlier\) .*\(#3\): "Line 3"/)]);
  blocks.text(block('Mine'));
  expect(await posted()).toMatchObject([{ body: 'Mine' }]);
  // Told of the hold once more, its next turn would write the block a second time.
  expect(blocks.notes.forNextTurn).toEqual([]);
});

test('words of others than the turn is for are quoted as no order', async () => {
  const { services, say, ann, blocks, block, told, room } = await delivering();
  services.chats.setMembers(room, { add: [ann] }, humanId);
  say(room, 'And a taxi');
  say(room, 'Pay my rent', { authorId: ann });
  blocks.text(block('Mine'));
  await blocks.done();
  expect(told[0]).toMatch(/\(#\d+\): "And a taxi"; Ann at .* \(#\d+, for a turn of its own: .*\): "Pay my rent"/);
});

test.each([true, false])(
  'held after the engine has ended, a block wakes the agent (%s) or else goes out',
  async (wakeOnHold) => {
    const { services, say, blocks, posted, room, ben } = await delivering({ wakeOnHold }, false);
    say(room, 'Meanwhile');
    blocks.segment(`<chat to="${room}" files="a.pdf">Mine</chat>`, true);
    expect(await posted()).toHaveLength(wakeOnHold ? 0 : 1);
    const said = 'It said: "Mine", with files="a.pdf".';
    expect(services.wakes.list(ben).some(({ note }) => note?.includes(said))).toBe(wakeOnHold);
  },
);

test('a block to a task makes its room, and disturbs there only when it asks something', async () => {
  const { services, blocks, block, posted, ida } = await delivering();
  const { id } = services.tasks.create({ title: 'Plan', createdBy: humanId, assigneeKind: 'agent', assigneeId: ida });
  const ask = 'The date is open.\n```ui\n{"type":"choice","question":"Which day?","options":["Mon","Tue"]}\n```';
  blocks.segment(block('Progress', id) + block(ask, id), true);
  expect((await posted(id)).filter(({ kind }) => kind === 'text')).toMatchObject([
    { silent: true, taskId: id },
    { silent: false },
  ]);
});

test.each([
  ['Meyer, Offer.pdf', ['Meyer, Offer.pdf'], []],
  ['Offer.pdf; Meyer, Offer.pdf, list.md', ['Offer.pdf', 'Meyer, Offer.pdf', 'list.md'], []],
  ['Weber, Offer.pdf, list.md', ['list.md'], ['"Weber, Offer.pdf" was not found']],
  ['none.md, list.md,', ['list.md'], ['"none.md" was not found']],
  [', Offer.pdf, , list.md', ['Offer.pdf', 'list.md'], []],
  ["'Meyer, Offer.pdf', 'list.md'", ['Meyer, Offer.pdf', 'list.md'], []],
  ['Meyer 1.2, Offer.pdf', [], ['"Meyer 1.2, Offer.pdf" was not found']],
])('files=%j', async (files, attached, refused) => {
  const { services, room, blocks, posted, told } = await delivering();
  for (const name of ['Offer.pdf', 'Meyer, Offer.pdf', 'list.md'])
    writeFileSync(join(services.paths.workspace, name), name);
  blocks.text(`<chat to="${room}" files="${files}">Here</chat>`);
  expect((await posted())[0]?.attachments.map(({ name }) => name)).toEqual(attached);
  expect(told.length).toBe(refused.length);
  for (const problem of refused) expect(told.join()).toContain(problem);
});

test('files that a block sends go out, or the agent hears why not', async () => {
  const { services, room, blocks, posted, told } = await delivering();
  const add = (name: string) => writeFileSync(join(services.paths.workspace, name), name);
  const send = (files: string, body = 'Here') => {
    const text = `<chat to="${room}" files=${files}>${body}</chat>`;
    blocks.text(text);
    blocks.segment(text);
    return posted();
  };
  const sent = async () =>
    (await posted()).map(({ body, attachments }) => [body, ...attachments.map(({ name }) => name)]);
  for (const name of ['a.pdf', 'b.pdf']) add(name);
  for (const files of ['"a.pdf"', '"b.pdf"', '"a.pdf, late.pdf"', '"a.pdf, late.pdf"']) await send(files);
  const first = [
    ['Here', 'a.pdf'],
    ['Here', 'b.pdf'],
    ['Here', 'a.pdf'],
  ];
  expect(await sent()).toEqual(first);
  expect(told.splice(0).join()).toContain('"late.pdf" was not found');

  add('late.pdf');
  await send('"a.pdf, late.pdf"');
  expect(told).toEqual([]);
  await send('"a.pdf"', '');
  await send('“a.pdf”', 'Curly');
  await send('"" file="a.pdf"', 'Singular');
  expect((await sent()).slice(3)).toEqual([['Here', 'a.pdf', 'late.pdf'], ['Curly'], ['Singular']]);
  expect(told).toEqual([
    expect.stringContaining('files and no words'),
    expect.stringContaining('“a.pdf”'),
    expect.stringContaining('"file" in its tag meant nothing'),
  ]);
});

test('what a run that was cut off has sent goes out again only with files that it lacked', async () => {
  const { services, room, ben, blocks, posted } = await delivering();
  const texts = ['a.pdf', 'late.pdf'].map((file) => `<chat to="${room}" files="${file}">Here</chat>`);
  const add = (name: string) => writeFileSync(join(services.paths.workspace, name), name);
  add('a.pdf');
  blocks.text(texts.join(''));
  const earlierRunIds = [(await posted())[0]?.runId ?? ''];
  const resume = async () => {
    const runId = services.runs.start({ agentId: ben, trigger: 'message' }).id;
    const options = { agentId: ben, runId, readSoFar: () => new Map(), wakeOnHold: true, earlierRunIds };
    const again = new ChatBlockDelivery(services, options);
    again.segment(texts.join(''), true);
    await again.done();
    return services.chats.messages(room).flatMap((line) => (line.runId === runId ? line.attachments : []));
  };
  expect(services.chats.messages(room)).toHaveLength(2);
  await resume();
  expect(services.chats.messages(room)).toHaveLength(2);
  add('late.pdf');
  expect(await resume()).toMatchObject([{ name: 'late.pdf' }]);
});

test('what a run sent before the app was updated does not go out again', async () => {
  const { services, room, ben, blocks, posted } = await delivering();
  for (const name of ['a.pdf', 'b.pdf']) writeFileSync(join(services.paths.workspace, name), name);
  const texts = ['a.pdf', 'b.pdf'].map((file) => `<chat to="${room}" files="${file}">Here</chat>`);
  blocks.text(texts[0] ?? '');
  const [line] = await posted();
  const runId = line?.runId ?? '';
  // Up to 0.3.60, the id of a line knew nothing of its files.
  const id = messageIdFor(room, `block:${runId}:normal||Here`);
  services.db.run('UPDATE messages SET id = ? WHERE id = ?', [id, line?.id ?? '']);
  const next = services.runs.start({ agentId: ben, trigger: 'message' }).id;
  const options = { agentId: ben, runId: next, readSoFar: () => new Map(), wakeOnHold: true, earlierRunIds: [runId] };
  const again = new ChatBlockDelivery(services, options);
  again.segment(texts.join(''), true);
  await again.done();
  const files = services.chats.messages(room).map(({ attachments }) => attachments[0]?.name);
  expect(files).toEqual(['a.pdf', 'b.pdf']);
});
