import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { openDirectChat } from '../direct/open-direct-chat.ts';

test('a line is stored, announced and delivered once per client id', async () => {
  const { services, chat, say, heard, mara } = await testCompany();
  const [room, other] = [chat([mara]), chat([mara])];
  const created = heard('message.created');

  const first = say(room, 'Hello', { clientId: 'c1' });
  services.wakes.cancel(mara);
  expect(say(room, 'Hello again', { clientId: 'c1' })).toEqual(first);
  expect(services.chats.messages(room)).toEqual([first]);
  expect(created).toEqual([first]);
  expect(services.wakes.pending()).toBe(0);

  const taken = 'This message id names another message.';
  expect(() => say(room, 'Mine', { clientId: 'c1', authorId: mara })).toThrow(taken);
  expect(say(other, 'Elsewhere', { clientId: 'c1' }).id).not.toBe(first.id);
  expect(say(room, 'Own id', { clientId: 'msg_0123456789' }).id).toBe('msg_0123456789');
  expect(() => say(other, 'Own id', { clientId: 'msg_0123456789' })).toThrow(taken);

  services.db.run(`UPDATE messages SET client_id = 'old' WHERE id = ?`, [first.id]);
  expect(say(room, 'From an earlier version', { clientId: 'old' }).id).toBe(first.id);
  expect(services.log.problems()).toEqual([]);
});

test("inside somebody's transaction a line is announced after the commit, and never when it is undone", async () => {
  const { services, chat, say, heard, woken, ben } = await testCompany();
  const room = chat([ben]);
  const created = heard('message.created');
  const undone = () =>
    services.db.tx(() => {
      say(room, 'Lost');
      throw new Error('undo');
    });
  expect(undone).toThrow('undo');
  services.db.tx(() => {
    say(room, 'Kept');
    expect([created, woken()]).toEqual([[], {}]);
  });
  expect([created, woken()]).toMatchObject([[{ body: 'Kept', seq: 1 }], { Ben: 'message' }]);
});

test('a failing delivery loses neither the line nor its notice', async () => {
  const { services, chat, say, heard, ben, ann } = await testCompany();
  const room = chat([ben], { people: [ann] });
  const notices = heard('person.notice');
  services.db.exec('DROP TABLE wakes');
  expect(services.chats.message(say(room, 'Still here').id)).toBeDefined();
  expect([notices.length, services.log.problems()]).toEqual([1, ['delivery failed']]);
});

test('only members post, but the owner joins by posting, except in a one-to-one chat of others', async () => {
  const { services, chat, say, ben, ida, ann } = await testCompany();
  const [team, direct] = [chat([ben], { humans: false }), openDirectChat(services, ben, ida)];
  for (const authorId of [ida, ann])
    expect(() => say(team, 'Hi', { authorId })).toThrow('Only members can post in this chat.');
  for (const room of [team, direct]) say(room, 'Hi');
  expect([team, direct].map((room) => services.chats.isMember(room, 'human'))).toEqual([true, false]);
});

test("an agent's line cannot name the person silently, and does not mark earlier lines as read", async () => {
  const { services, chat, say, ben } = await testCompany();
  services.settings.update({ profile: { name: 'Jörg Weiß' } });
  const room = chat([ben]);
  const readSeq = () => services.chats.conversationStore.member(room, ben)?.readSeq;
  expect(say(room, '@jorg weiss, look', { authorId: ben, silent: true })).toMatchObject({
    mentions: ['human'],
    silent: false,
  });
  say(room, 'A question');
  say(room, 'An aside', { authorId: ben });
  expect(readSeq()).toBe(1);
});

test("the person's line says that they have read the chat, unless it was sent without them", async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben]);
  const unread = () => services.chats.summary(room).unread;
  say(room, 'The landlord needs your yes by nine', { authorId: ben });
  say(room, 'Good morning', { meta: { via: 'schedule' } });
  expect(unread()).toBe(1);
  say(room, 'Yes');
  expect(unread()).toBe(0);
});

test("the chat's model choice holds for each line to that agent, and a line's own for it alone", async () => {
  const { services, chat, say, mara, ben } = await testCompany();
  const settings = { temperatures: { [ben]: 0.2 }, modelHints: { [mara]: 'small' } };
  const room = chat([mara, ben], { settings });
  const forged = { modelHint: { modelId: 'forged' } };
  expect(say(room, '@Ben', { model: 'big', pin: true, effort: 'high', meta: forged }).meta).toEqual({
    modelHint: { modelId: 'big', effort: 'high', temperature: 0.2, pinned: true },
  });
  for (const _ of ['once', 'again'])
    expect(say(room, 'For the lead', { meta: forged }).meta).toEqual({ modelHint: { modelId: 'small' } });
  expect(say(room, 'For the lead', { model: 'auto', meta: forged }).meta).toEqual({});
  expect(services.chats.get(room)?.settings).toEqual(settings);
});

test("the person's first line names an unnamed chat", async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben], { title: '' });
  say(room, 'Hello there', { authorId: ben });
  say(room, '@Ben plan the **spring** launch. It is urgent.');
  say(room, 'Something else');
  expect(services.chats.get(room)).toMatchObject({ title: 'plan the spring launch', lastSeq: 3 });
});

test("an agent's addresses lose their credentials, and its workspace links become absolute", async () => {
  const { services, chat, say, ben } = await testCompany();
  mkdirSync(join(services.paths.workspace, 'out'));
  const plan = join(services.paths.workspace, 'out/plan.md');
  writeFileSync(plan, '');
  const app = (key: string) => `\`\`\`app\nfetch("https://a.example/?key=${key}") // \`out/plan.md\`\n\`\`\``;
  const untouched = '[gone](out/none.md) [outside](../ostrel.db)';
  const body = `https://a.example/?key=s3cret\n${app('public')}\n[plan](out/plan.md#top) \`out/plan.md\` ${untouched}`;
  const { id } = say(chat([ben]), body, { authorId: ben });
  expect(services.chats.message(id)?.body).toBe(
    `https://a.example/?key=hidden\n${app('public')}\n[plan](${plan}#top) \`${plan}\` ${untouched}`,
  );
});

test('a colleague in the chat does not learn from a link which files the owner has', async () => {
  const { services, chat, say, ben, ann } = await testCompany();
  const path = join(services.paths.workspace, 'Salaries.csv');
  writeFileSync(path, '');
  const [own, shared] = [chat([ben]), chat([ben])];
  services.chats.setMembers(shared, { add: [ann] }, 'human');
  const written = (room: string) => services.chats.message(say(room, 'No Salaries.csv', { authorId: ben }).id)?.body;
  expect([written(own), written(shared)]).toEqual([`No [Salaries.csv](<${path}>)`, 'No Salaries.csv']);

  // Who leads the company at a PC of their own has all of its files there, and on a phone alone none.
  services.people.save({ id: ann, role: 'ceo' });
  expect(written(shared)).toBe('No Salaries.csv');
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  expect(written(shared)).toBe(written(own));
});

test('a streaming line wakes nobody, and at start-up goes with the empty bubbles that were answered since', async () => {
  const { services, chat, woken, ben, ida } = await testCompany();
  const room = chat([ben, ida], { humans: false });
  const addRun = `INSERT INTO runs (id, agent_id, "trigger", status, device_id) VALUES (?, ?, 'message', 'unknown', ?)`;
  services.db.run(addRun, ['here', ben, null]);
  // With the agent's record, the other PC sends runs that go on there.
  services.db.run(addRun, ['elsewhere', ben, 'laptop']);
  const post = (runId: string, body: string, state: 'streaming' | 'failed' | 'final') =>
    services.chats.postAgentMessage(room, ben, runId, { body, state }).id;
  post('here', 'Half a', 'streaming');
  post('here', ' ', 'failed');
  const onAnotherPc = post('elsewhere', 'Still writing', 'streaming');
  expect(woken()).toEqual({});
  const kept = [onAnotherPc, post('here', 'The answer', 'final'), post('here', '', 'failed')];

  expect(services.chats.reconcileStreaming()).toBe(1);
  expect(services.chats.messages(room).map(({ id }) => id)).toEqual(kept);

  // The next start looks among the company's last 20,000 lines only.
  const old = post('here', '', 'failed');
  services.db.run('UPDATE messages SET rowid = rowid + 20000 WHERE id = ?', [post('here', 'Another answer', 'final')]);
  services.chats.reconcileStreaming();
  expect(services.chats.message(old)).toBeDefined();
});
