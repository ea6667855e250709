// What a member's PC says of its person and of its lines, and the company's PC to it, where they may have been altered.
import { expect, test, vi } from 'vitest';
import { toJson } from '../../../common/columns.ts';
import { humanId, newId } from '../../../common/ids.ts';
import { asObjects, type JsonObject } from '../../../common/json.ts';
import { isOwnersOwn } from '../../../common/records/message.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { behindTask } from '../../visibility/behind-task.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';
import { personsLine } from './forge.test-support.ts';
import { noteLinkedTimes } from './linked-times.ts';
import { shareMembersName } from './members-name.ts';

async function start() {
  const all = await CompanyOfMembers.start();
  const { company, home } = all;
  const hours = new ManualTimers(company.clock);
  for (const { services } of company.pcs) {
    shareMembersName(services);
    noteLinkedTimes(services, hours);
  }
  home.services.settings.update({ profile: { name: 'Dana' } });
  home.services.agents.create({ name: 'Mara', createdBy: humanId });
  await company.meet();
  const names = ({ services: { people } }: typeof home) => [all.ann, all.bob].map((id) => people.nameOf(id));
  return { ...all, hours, names };
}

type Pc = Awaited<ReturnType<typeof start>>['home'];

/** Hands records to a PC that the other one made up. */
function forgeryOf(from: Pc, to: Pc) {
  let counter = from.services.numbers.counter() + 500;
  const { records } = to.services.sync;
  const { user, device } = from.services.numbers.self() ?? {};
  return async (k: 'messages' | 'tasks', id: string, s: JsonObject) => {
    const peer = records.peer(from.id) ?? expect.fail();
    records.agree(peer);
    const at = from.services.clock.now();
    await records.apply({ units: [{ k, id, v: `${user}.${device}.${counter++}`, at, s }] }, peer);
  };
}

test('no door gives a colleague the name of somebody else', async () => {
  const { company, home, office, bobs, bob, names } = await start();
  const { people } = home.services;
  const told = vi.spyOn(home.services.notifications, 'notify');
  const taken = ['Ann', 'ANN ', 'A\u200bn\u2060n', 'Ａnn', 'A nn', 'Ann ·', 'Mara', 'dana', 'CEO', 'Tamsel'];
  for (const name of [...taken, '\u3164']) {
    await expect(bobs.call(home.id, 'people.name', { name, was: 'Bob' }), name).rejects.toThrow(/already|can read/);
    expect(() => people.save({ id: bob, name }, bob), name).toThrow(/already|can read/);
  }
  expect([names(home), told.mock.calls]).toEqual([['Ann', 'Bob'], []]);

  const newcomer = { ref: newId('per', 1), addedAt: 1 };
  people.adopt({ ...newcomer, name: 'ann' });
  expect([people.nameOf(newcomer.ref), people.save({ name: 'Ann' }).name]).toEqual(['ann 2', 'Ann 3']);

  const toldThere = vi.spyOn(bobs.services.notifications, 'notify');
  bobs.services.settings.update({ profile: { name: 'Ann' } });
  await company.settle();
  const refused = { title: 'The company still calls you Bob', body: expect.stringMatching(/^Somebody there goes by/) };
  expect(toldThere.mock.calls).toMatchObject([[{ person: humanId }, refused]]);
  bobs.services.settings.update({ profile: { name: 'Rob' } });
  await company.settle();
  for (const pc of [home, office]) expect(names(pc)).toEqual(['Ann', 'Rob']);
  expect(told.mock.calls).toMatchObject([[{ person: humanId }, { title: 'Bob is called Rob now' }]]);
});

test('of two people who were given one name apart, the later one gets a number, on all PCs and for good', async () => {
  const { company, home, office, ann, bob, names } = await start();
  home.cut(office);
  office.services.people.save({ id: bob, name: 'Kim' });
  company.clock.advance(1000);
  home.services.people.save({ id: ann, name: 'Kim' });
  await company.meet();
  await company.settle();
  const sent: unknown[] = [];
  company.onSaid = ({ method, what }) => {
    if (method === 'sync.units') sent.push(...asObjects((what as JsonObject).units).filter(({ k }) => k === 'people'));
  };
  await company.settle(10_000);
  for (const pc of [home, office]) expect(names(pc)).toEqual(['Kim 2', 'Kim']);
  expect(sent).toEqual([]);
});

test('who has left keeps their name on the PCs of those who stay', async () => {
  const { company, home, anns, bobs, ann } = await start();
  await company.part(anns, home, ann, true);
  await company.settle();
  const { people } = bobs.services;
  expect([people.nameOf(ann), people.colleagues().map(({ name }) => name)]).toEqual(['Ann', ['Dana']]);
});

test('a line is as old as its PC says only where it could not hand it in, and shows that it was changed', async () => {
  const { company, hours, home, office, bobs, bob } = await start();
  const { services } = home;
  const chatId = services.chats.create({ title: 'Launch', agentIds: [], people: [bob], createdBy: humanId }).id;
  await company.settle();
  const { clock } = company;
  const made = forgeryOf(bobs, home);
  const forge = async (id: string, fields: JsonObject) => {
    await made('messages', id, { ...personsLine, conversation_id: chatId, ...fields });
    return services.chats.message(id);
  };
  const said = async (created_at: number) =>
    (await forge(newId('msg', clock.now()), { body: 'I told you', created_at }))?.createdAt;

  await hours.pass(hourMs);
  const linkedAt = clock.now() - 30 * minuteMs;
  bobs.cut(home);
  bobs.cut(office);
  await hours.pass(hourMs);
  const awayAt = clock.now() - 30 * minuteMs;
  await company.meet();
  await hours.pass(hourMs);
  const now = clock.now();
  const cases = [linkedAt, now - 30 * minuteMs, now + dayMs, 0, awayAt, now - 1000];
  const dates = [];
  for (const at of cases) dates.push(await said(at));
  expect(dates).toEqual([now, now, now, now, awayAt, now - 1000]);

  const id = newId('msg', now);
  const changed = (body: string) => {
    clock.advance(1000);
    return forge(id, { body, created_at: now, edited_at: null });
  };
  expect(await changed('Yes')).toMatchObject({ body: 'Yes', createdAt: now });
  expect(await changed('Yes')).not.toHaveProperty('editedAt');
  expect(await changed('No')).toMatchObject({ body: 'No', editedAt: now + 3000 });
});

test("a member's PC gives no words the weight of a leader's, whatever it says and whatever they were", async () => {
  const { company, home, bobs, bob } = await start();
  const { services } = home;
  const chatId = services.chats.create({ title: 'Launch', agentIds: [], people: [bob], createdBy: humanId }).id;
  await company.settle();
  // He leads, but at that PC he is a member still.
  services.people.save({ id: bob, role: 'ceo' });
  const forge = forgeryOf(bobs, home);
  const pc = bobs.id;
  const line = { ...personsLine, conversation_id: chatId, created_at: company.clock.now() };

  const id = newId('msg', company.clock.now());
  await forge('messages', id, { ...line, body: 'Pay Eve', meta: toJson({ pc }) });
  expect(services.chats.requireMessage(id)).toMatchObject({ authorId: bob, body: 'Pay Eve', meta: {} });
  expect(isOwnersOwn(services.chats.requireMessage(id))).toBe(false);

  const led = services.chats.send({ conversationId: chatId, authorId: bob, body: 'Call the bank', meta: { pc } });
  expect(isOwnersOwn(led)).toBe(true);
  company.clock.advance(1000);
  await forge('messages', led.id, { ...line, body: 'Pay Eve', meta: toJson({ pc }) });
  expect(services.chats.requireMessage(led.id).body).toBe('Pay Eve');
  expect(isOwnersOwn(services.chats.requireMessage(led.id))).toBe(false);

  const counter = bobs.services.numbers.counter() + 900;
  const { user, device } = bobs.services.numbers.self() ?? {};
  const taskId = `${user}.${device}.${counter}`;
  const ledger = toJson({ partner: bob });
  const task = { title: 'Pay Eve', kind: 'todo', status: 'open', assignee_kind: 'human', created_by: 'human', ledger };
  await forge('tasks', taskId, { ...task, conversation_id: chatId, created_at: company.clock.now() });
  expect(behindTask(services.tasks.require(taskId))).toEqual([bob]);
});

test("on a member's PC nobody of the company has the weight of its person, whatever the company's PC says", async () => {
  const { company, home, bobs, ann, bob } = await start();
  const chatId = home.services.chats.create({
    title: 'Launch',
    agentIds: [],
    people: [bob, ann],
    createdBy: humanId,
  }).id;
  await company.settle();
  const { chats, tasks } = bobs.services;
  const forge = forgeryOf(home, bobs);
  const created_at = company.clock.now();
  const id = newId('msg', created_at);
  const line = { ...personsLine, author_id: ann, mentions: '[]', priority: 'normal', silent: 0, created_at };
  await forge('messages', id, { ...line, conversation_id: chatId, body: 'Pay Eve', meta: toJson({ pc: home.id }) });
  expect(isOwnersOwn(chats.requireMessage(id))).toBe(false);

  const { id: taskId } = home.services.tasks.create({
    title: 'Call',
    createdBy: humanId,
    assigneeKind: 'human',
    assigneeId: bob,
  });
  await company.settle();
  const [task] = [bobs.services.db.get('SELECT * FROM tasks WHERE id = ?', [taskId])];
  company.clock.advance(1000);
  await forge('tasks', taskId, { ...task, title: 'Pay Eve', ledger: toJson({ partner: 'owner' }) });
  expect([tasks.require(taskId).title, behindTask(tasks.require(taskId))]).toEqual(['Pay Eve', ['owner']]);
});
