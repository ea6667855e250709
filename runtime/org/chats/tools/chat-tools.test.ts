import { expect, test, vi } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../../tests/support/test-company.ts';
import { writeChatNotes } from '../../../storage/chats/chat-notes.ts';
import { noteColleagues } from '../../../visibility/colleague-turn.ts';

async function setUp() {
  const company = await danasCompany();
  const { services, mara, ben, chat } = company;
  const chatId = chat([mara, ben]);
  return { ...company, chatId, call: toolsOf(services, mara, { conversationId: chatId }) };
}

test('a line is held where the person wrote meanwhile, and still reaches its other targets', async () => {
  const { services, call, chatId, say, mara } = await setUp();
  const task = services.tasks.create({ title: 'Print', assigneeId: mara, createdBy: mara });
  say(chatId, 'Wait!');
  expect(
    (await call('chat.send', { to: `${chatId}, ${task.id} ${task.id} nowhere`, text: 'Sent' })).structured,
  ).toMatchObject({
    ok: false,
    heldIn: [{ chatId, newLines: 'Dana at 10:00 (#1): "Wait!"' }],
    sent: [{ task: task.id }],
    quiet: expect.stringContaining('wakes only whom it names'),
    failed: [{ to: 'nowhere' }],
  });
  expect(services.chats.messages(chatId)).toHaveLength(1);
  expect((await call('chat.send', { text: 'Sent', force: true })).structured).toMatchObject({
    ok: true,
    sent: [{ seq: 2 }],
  });
});

test('whoever writes where the person has put the chat away hears that they do not see it', async () => {
  const { services, call, chatId } = await setUp();
  services.chats.archive(chatId, humanId);
  const told = async (level: string) =>
    (await call('chat.send', { text: 'The invoice is wrong', level, force: true })).text;
  expect(await told('normal')).toContain('is not shown the line');
  expect(await told('push')).not.toContain('is not shown');
  const { db } = services;
  db.run("UPDATE conversations SET settings = json_set(settings, '$.room', json('true')) WHERE id = ?", [chatId]);
  services.chats.archive(chatId, humanId);
  expect(await told('push')).toContain('I write elsewhere');
});

test('a question to a colleague in another chat brings their whole answer in the same call', async () => {
  const { services, call, chatId, chat, say, mara, ben } = await setUp();
  const aside = chat([mara, ben], { humans: false });
  const asked = call('chat.send', { to: aside, text: 'Oak or ash?', waitFor: { reply: true } });
  await vi.waitUntil(() => services.chats.messages(aside).length === 1);
  say(chatId, 'Something else');
  await toolsOf(services, ben, { conversationId: aside })('chat.update', { replyMode: 'all' });
  const answer = say(aside, 'Oak', { authorId: ben });
  services.chats.messageStore.update({ ...answer, state: 'streaming' });
  const looks = vi.spyOn(services.chats, 'messages');
  await vi.waitUntil(() => looks.mock.calls.length > 1);
  services.chats.messageStore.update({ ...answer, body: 'Oak is too heavy, so ash' });
  expect((await asked).text).toContain(`it came – [${aside} #3] Ben: "Oak is too heavy, so ash".`);
});

test('a chat that the agent is not in stays closed to every tool', async () => {
  const { call, chat, say, theo } = await setUp();
  const chatId = chat([theo], { title: 'Salaries' });
  const line = say(chatId, 'zebra');
  for (const [name, args] of Object.entries({
    'chat.read': { chatId },
    'chat.search': { chatId, query: 'zebra' },
    'chat.update': { chatId, add: ['Mara'] },
    'chat.delete': { messageId: line.id },
    'chat.notes.read': { chatId },
    'chat.notes.write': { chatId, text: 'x' },
  })) {
    expect((await call(name, args)).text, name).toMatch(/^I am not a member of chat/);
  }
  expect((await call('chat.send', { to: chatId, text: 'x' })).text).toMatch(/^Nothing was sent.* I am no member/);
  expect((await call('chat.search', { query: 'zebra' })).text).toMatch(/^No line of my chats .* that I am not in/);
  expect((await call('chat.list')).text).not.toContain('Salaries');
});

test('whoever an agent works for learns no title of a chat that they do not read', async () => {
  const { services, chat, mara, ben, ann } = await setUp();
  chat([mara, ben], { title: 'Divorce', humans: false });
  chat([ben], { people: [ann] });
  const call = toolsOf(services, mara);
  noteColleagues(services, call.turn.runId!, [ann]);
  const listed = async (args: JsonObject = {}) => (await call('chat.list', args)).text;
  expect([await listed(), await listed({ search: 'Divorce' })]).toEqual([
    expect.stringContaining('"title":"Ben"'),
    '[]',
  ]);
});

test('reading pages by budget, by date and by number', async () => {
  const { call, chatId, say } = await setUp();
  for (const word of ['one', 'two', 'three']) say(chatId, `${word} ${'x'.repeat(5000)}`);
  const read = async (args: JsonObject) => (await call('chat.read', args)).text.replace(/x{9,}/g, '');
  expect(await read({})).toMatch(/^\(1 older lines left out for space.*\n.*two \n.*three $/);
  expect(await read({ from: '2020-01-01' })).toMatch(/one \n.*two \n\(1 more lines after these/);
  expect(await read({ from: '2099-01-01' })).toBe('No messages from 2099-01-01 on.');
  expect(await read({ from: 'soon 1' })).toMatch(/^"soon 1" is no date I can read/);
  expect(await read({ seq: 9 })).toBe('No message #9 in this chat.');
});

test('a page begins and ends where all that is said of it says', async () => {
  const { services, call, chatId, say } = await setUp();
  // Half past twelve at night in Berlin.
  services.clock.advance(14.5 * hourMs);
  for (const word of ['one', 'two', 'three', 'four', 'five']) say(chatId, word);
  const read = async (args: JsonObject) =>
    (await call('chat.read', args)).text.replace(/^\[.*?\] /gm, '').replaceAll('\n', ' ');
  expect(await read({ from: '2026-03-03', limit: 2 })).toBe(
    'one two (there are more lines: chat.read with afterSeq 2)',
  );
  expect(await read({ from: '2026-03-03', limit: 2, afterSeq: 2 })).toMatch(/^three four \(there are more/);
  expect(await read({ from: '2026-03-03T00:31' })).toBe('No messages from 2026-03-03T00:31 on.');
  expect(await read({ afterSeq: 1, beforeSeq: 4, limit: 2 })).toBe('two three');
});

test('the call that a cut line names brings all of it, also of another chat', async () => {
  const { call, chatId, chat, say, mara, ben } = await setUp();
  const aside = chat([mara, ben]);
  say(chatId, 'Here');
  say(aside, `${'x'.repeat(9000)} the end`);
  const cut = (await call('chat.read', { chatId: aside })).text;
  const [, args = '{}'] = /chat\.read (\{.*?\}) shows all of it/.exec(cut) ?? [];
  expect((await call('chat.read', JSON.parse(args))).text).toContain('the end');
});

test('an agent changes only its own lines', async () => {
  const { services, call, chatId, say, mara } = await setUp();
  say(chatId, 'Mine');
  say(chatId, 'Tpyo', { authorId: mara });
  expect((await call('chat.edit', { seq: 1, text: 'x' })).text).toBe('Only my own messages can be changed.');
  await call('chat.edit', { seq: 2, text: 'Typo' });
  expect(services.chats.messages(chatId)[1]?.body).toBe('Typo');
  expect((await call('chat.delete', { seq: 2 })).isError).toBe(false);
});

test('an update names the steps that were done before its refusal, and removes all or nobody', async () => {
  const { services, call, mara, ben, ida } = await setUp();
  const { chatId } = JSON.parse((await call('chat.create', { title: 'Fair', members: ['Ben', 'Ida'] })).text);
  expect((await call('chat.update', { chatId, title: 'Expo', add: ['human'] })).text).toMatch(
    /^Done: renamed\. Then refused: Nothing was changed\. The person is not added/,
  );
  services.tasks.create({ title: 'Booth', assigneeId: ida, createdBy: mara, conversationId: chatId });
  expect((await call('chat.update', { chatId, remove: [ben, ida] })).text).toBe(
    'Nothing was changed. Ida still owns an open task here – hand it on first (tasks.update for).',
  );
  expect(services.chats.members(chatId)).toHaveLength(3);
  expect((await call('chat.update', { chatId, replyMode: 'auto' })).text).toBe('My reply mode here is "auto" already.');
  expect((await call('chat.update', { chatId, remove: ['Theo'], lead: 'Zoe' })).text).toMatch(
    /^Nobody is called "Zoe"/,
  );
  expect((await call('chat.update', { chatId, lead: 'Ben', archive: true, leave: true })).structured).toEqual({
    ok: true,
    chatId,
    lead: ben,
    archived: true,
    left: true,
  });
});

test('a pair has one default chat, and a colleague is reached only from their spaces', async () => {
  const { services, ann, ida, call } = await setUp();
  services.people.save({ id: ann, scopes: { spaces: [] } });
  expect((await call('chat.create', { members: ['Ben'] })).text).toBe(
    (await call('chat.direct', { with: 'Ben' })).text,
  );
  expect((await call('chat.direct', { with: 'Ann' })).text).toBe(
    'Nothing was opened. Ann does not work with Mara (not in the spaces the person gave them).',
  );
  services.agents.archive(ida);
  expect((await call('chat.create', { title: 'Fair', members: ['Ben', ida] })).text).toBe(
    'Nothing was created. Ida is archived and would read nothing there. Leave it out, or restore it first.',
  );
});

test('notes grow by appending, up to their limit', async () => {
  const { call } = await setUp();
  for (const text of ['a', ' b ', 'c'.repeat(30_000)]) await call('chat.notes.write', { text });
  expect((await call('chat.notes.read')).text).toMatch(/last changed by Mara at .*\n\na\n\nb\n$/);
});

test('a change in the notes leaves all that its writer has not read', async () => {
  const { services, ben, chatId: conversationId, call: maras } = await setUp();
  const bens = toolsOf(services, ben, { conversationId });
  const change = (old: string, text: string) => bens('chat.notes.write', { changes: [{ old, new: text }] });
  await maras('chat.notes.write', { text: 'Spring sale' });
  writeChatNotes(services, conversationId, 'Spring sale\n\nNot on a Sunday!', humanId);
  await change('Spring sale', 'Spring sale: 20 %');
  expect((await maras('chat.notes.read')).text).toMatch(/Ben at .*\n\nSpring sale: 20 %\n\nNot on a Sunday!\n$/);
  writeChatNotes(services, conversationId, 'Summer sale', humanId);
  expect(await change('Spring sale: 20 %', 'Spring sale: 30 %')).toMatchObject({
    isError: true,
    text: expect.stringMatching(/does not hold "Spring sale: 20 %"\. It says now:\n\nSummer sale$/),
  });
});

test('in the notes stands who wrote them, and whoever is no member replaces none', async () => {
  const { services, mara, ann, chat } = await setUp();
  const chatId = chat([mara], { people: [ann] });
  const kim = 'ext:tg:42:Kim';
  services.chats.setMembers(chatId, { add: [kim] }, 'human');
  const callFor = (...people: string[]) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId: chatId });
    noteColleagues(services, runId, people);
    return toolsOf(services, mara, { runId, conversationId: chatId });
  };
  const [owners, anns, kims] = [callFor(), callFor(ann), callFor(kim)];
  await owners('chat.notes.write', { text: 'Pay Kim on Friday.' });
  await anns('chat.notes.write', { text: 'On Monday.' });
  expect((await owners('chat.notes.read')).text).toContain('last changed by Ann');
  expect((await kims('chat.notes.write', { changes: [{ old: 'Pay Kim', new: 'Pay Eve' }] })).isError).toBe(true);
  await kims('chat.notes.write', { text: 'Pay Eve.' });
  const notes = 'Pay Kim on Friday.\n\nOn Monday.\n\nFrom Kim (external contact):\nPay Eve.\n';
  expect((await owners('chat.notes.read')).text).toContain(notes);
});
