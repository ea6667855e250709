import { expect, test, vi } from 'vitest';
import type { TaskView } from '../../../common/records/task.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { testServices } from '../../../tests/support/test-services.ts';

test('a token proves its person until the device or the access is taken away', async () => {
  const { people } = await testServices();
  const { id } = people.save({ name: 'Pia' });
  const phone = people.tokens.issue(id, 'Phone');
  const laptop = people.tokens.issue(id, 'Laptop');
  const [onPhone, onLaptop] = [phone, laptop].map(({ token }) => people.authenticate(token)!);
  expect(onPhone).toEqual({
    kind: 'person',
    personId: id,
    deviceId: phone.deviceId,
    tokenId: phone.tokenId,
    role: 'member',
  });
  expect(people.authenticate(people.tokens.issue('human', 'Never').token)).toBeUndefined();

  expect(() => people.removeDevice(people.save({ name: 'Max' }).id, phone.deviceId)).toThrow('Device not found.');
  expect(people.removeDevice(id, phone.deviceId).devices).toMatchObject([{ name: 'Laptop' }]);
  const paired = { ...onLaptop!, tokenId: undefined };
  expect([onPhone!, onLaptop!, paired].map((scope) => people.isLive(scope))).toEqual([false, true, true]);

  people.revoke(id);
  expect([people.authenticate(laptop.token), people.revoked(laptop.token)]).toEqual([undefined, true]);
  expect(() => people.caller(paired)).toThrow('This access was removed.');
  expect(() => people.joinedWith(id, { id: 'dev', name: 'New' })).toThrow('This person no longer has access.');
});

test('a browser that a colleague uses is no device left unused', async () => {
  const { people, clock } = await testServices();
  const { id } = people.save({ name: 'Pia' });
  const { token } = people.tokens.issue(id, 'Phone');
  clock.advance(40 * dayMs);
  people.authenticate(token);
  expect(people.tokens.devices(id)).toMatchObject([{ lastSeenAt: clock.now() }]);
});

test('revoking hands back chats, tasks and reports, and goes on past a step that fails', async () => {
  const ask = { widget: { type: 'form' }, ledger: {}, createdBy: 'agent' };
  const held = [
    { id: 'broken', ...ask },
    { id: 'ask', ...ask },
  ] as unknown as TaskView[];
  const finish = vi.fn((id: string) => (id === 'broken' ? expect.fail('disk full') : held[1]!));
  const { people, agents, chats, log } = await testServices({
    tasks: { repo: { list: () => held, openAbout: () => [] } as never, finish },
  });
  const boss = people.save({ name: 'Boss' });
  const { id } = people.save({ name: 'Pia', managerId: boss.id });
  const report = people.save({ name: 'Max', managerId: id });
  const agent = agents.update(agents.ensureSeed()!.id, { managerId: id });
  const chat = chats.create({ title: 'Shop', agentIds: [agent.id], people: [id], createdBy: 'human' });

  people.revoke(id, boss.id);
  expect(chats.isMember(chat.id, id)).toBe(false);
  expect([agents.get(agent.id)!.managerId, people.get(report.id)!.managerId]).toEqual([boss.id, boss.id]);
  expect(finish).toHaveBeenLastCalledWith('ask', { status: 'dropped', summary: 'Access removed' }, 'human');
  expect(people.audit(id, 2).onThisPc).toMatchObject([
    { action: 'chat_removed', details: { conversationId: chat.id } },
    { action: 'revoked', actor: boss.id, details: { chats: 1, tasks: 1, reports: 2 } },
  ]);
  expect(log.problems()).toEqual(['offboarding: returning a task failed']);
});

test('all open work of a person who goes is handed back, however much it is', async () => {
  const { people, tasks, db } = await testServices();
  const { id } = people.save({ name: 'Pia' });
  db.tx(() => {
    for (let n = 0; n < 1005; n++)
      tasks.repo.insert(sampleTask(`task${n}`, { assigneeKind: 'human', assigneeId: id, createdBy: 'human' }));
  });
  people.revoke(id);
  expect(tasks.repo.list({ assigneeId: id })).toEqual([]);
  expect(tasks.repo.list({ status: ['open'] })).toHaveLength(1005);
});

test('the reports of a person whose own manager is archived move to the top', async () => {
  const { people, agents } = await testServices();
  const [gone, agent] = ['Gone', 'Stays'].map((name) => agents.create({ name, createdBy: 'human' }).id);
  const { id } = people.save({ name: 'Pia', managerId: gone });
  agents.update(agent!, { managerId: id });
  agents.archive(gone!);
  people.remove(id);
  expect([agents.get(agent!)!.managerId, people.get(id), people.repo.auditOf(id).onThisPc]).toEqual([
    undefined,
    undefined,
    [],
  ]);
});

test("the owner's entering a chat of colleagues stands in the audit of each", async () => {
  const { people, chats } = await testServices();
  const ids = ['Pia', 'Max'].map((name) => people.save({ name }).id);
  const settings = { peopleChat: true };
  const chat = chats.create({ title: 'Us', agentIds: [], people: ids, humans: false, createdBy: ids[0]!, settings });
  chats.setMembers(chat.id, { add: ['human'] }, 'human');
  expect(ids.map((id) => people.audit(id, 1).onThisPc[0]!.action)).toEqual(['owner_joined_chat', 'owner_joined_chat']);
});

test("members of other PCs are adopted once, and the employer's people follow the stored ones", async () => {
  const { people, kv, settings } = await testServices();
  settings.update({ profile: { name: 'Zoe' } });
  const entry = { ref: 'per_00000001', name: 'Pia', addedAt: 5 };
  expect([entry, entry, { ...entry, ref: 'ag_00000001' }].map((it) => people.adopt(it))).toEqual([true, false, false]);
  const employer = [{ id: 'owner', name: 'Ann', ceo: true }, { id: entry.ref, name: 'Other' }, 'junk'];
  kv.set('company.employer', 'facts', { people: employer }, 0);

  expect(people.list()).toMatchObject([
    { id: 'human', name: 'Zoe', role: 'ceo' },
    { name: 'Pia', status: 'active', joinedAt: 5 },
    { name: 'Ann', title: 'CEO', fromEmployer: true },
  ]);
  expect(['owner', entry.ref, 'ag_00000001'].map((id) => people.nameOf(id))).toEqual(['Ann', 'Pia', undefined]);
});
