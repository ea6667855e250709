import { expect, test, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { RpcExtras } from '../../server/rpc/rpc-extras.ts';

async function company() {
  const services = await testServices();
  const call = <Name extends string>(method: Name, params?: object, scope?: CallerScope) =>
    callMethod(services, `people.${method}`, params, scope);
  const ceo = addColleague(services, { name: 'Ann', role: 'ceo' });
  return { services, call, ceo, member: addColleague(services, { name: 'Pia' }) };
}

test('a person is invited, placed, promoted and removed', async () => {
  const { services, call, member } = await company();
  const spaces = [services.agents.spaces.save({ name: 'Shop' }).id];
  const { id } = await call('save', { name: 'Max', managerId: member.id, scopes: { spaces, startChats: false } });
  expect(await call('save', { id, name: 'Tom Ott', title: ' Sales ' })).toMatchObject({
    status: 'invited',
    title: 'Sales',
    avatar: { value: 'TO' },
    managerId: member.id,
    scopes: { spaces, startChats: false },
  });
  services.agents.spaces.archive(spaces[0]!);
  const limited = await call('save', { id, scopes: { assignAgents: false } });
  expect(limited.scopes).toMatchObject({ spaces, startChats: false, assignAgents: false });

  const promoted = await call('save', { id, role: 'ceo' });
  expect([promoted.role, promoted.managerId, promoted.scopes.spaces]).toEqual(['ceo', undefined, 'all']);
  expect((await call('save', { id, managerId: 'human' })).managerId).toBe('human');
  expect(await call('save', { id, managerId: null })).not.toHaveProperty('managerId');
  expect(await call('audit', { id, limit: 1 })).toMatchObject([
    { action: 'updated', details: { fields: ['managerId'] } },
  ]);

  await call('remove', { id });
  expect((await call('list')).map(({ name }) => name)).toEqual(['CEO', 'Ann', 'Pia']);
  expect(services.log.problems()).toEqual([]);
});

test('who is made a CEO is told once that their PC has only a member’s part still', async () => {
  const { services, call, member } = await company();
  vi.spyOn(services.pcs, 'of').mockReturnValue([services.pcs.self()!]);
  vi.spyOn(services.pcs, 'memberAt').mockReturnValue(member.id);
  for (const patch of [{ title: 'Sales' }, { role: 'ceo' }, { role: 'ceo' }])
    await call('save', { id: member.id, ...patch });
  const told = services.db.all('SELECT assignee_id, notes FROM tasks');
  expect(told).toEqual([{ assignee_id: member.id, notes: expect.stringContaining('“Add a company”') }]);
  const extras = { network: { island: {} } } as RpcExtras;
  await callMethod(services, 'people.save', { id: member.id, role: 'member' }, callers.window, { extras });
  expect(services.tasks.list({ status: ['open'] })).toEqual([]);
  await call('save', { id: member.id, role: 'ceo' });
  services.people.revoke(member.id);
  expect(services.tasks.list({ status: ['open'] })).toEqual([]);
});

test('what cannot be, or is not the caller’s to do, is refused', async () => {
  const { services, call, ceo, member } = await company();
  const { id } = member;
  const agent = services.agents.update(services.agents.ensureSeed()!.id, { managerId: id }).id;
  const gone = services.people.revoke(services.people.save({ name: 'Gone' }).id).id;
  const refusals: [string, object, string, CallerScope?][] = [
    ['save', {}, 'Enter a name.'],
    ['save', { id, managerId: id }, 'A person cannot report to themselves.'],
    ['save', { id, managerId: agent }, 'A person cannot report to one of their reports.'],
    ['save', { id, managerId: gone }, 'This person is no longer in the organisation.'],
    ['save', { id, managerId: 'ag_unknown' }, 'Agent not found.'],
    ['save', { id: 'human', managerId: id }, 'The owner is at the top of the organisation.'],
    ['save', { id, scopes: { spaces: ['sp_gone'] } }, 'This space no longer exists.'],
    ['save', { id, scopes: { spaces: Array.from({ length: 51 }, (_, n) => `1.${n}`) } }, 'up to 50 spaces'],
    ['save', { id: gone, scopes: {} }, 'Invite this person again first.'],
    ['remove', { id }, 'Pia has joined already: remove their access instead.'],
    ['revoke', { id: 'human' }, 'The owner cannot be removed.'],
    ['save', { id, role: 'member' }, 'The owner of the organisation gives and takes the CEO role.', ceo.scope],
    ['save', { id: 'human', title: 'Me' }, 'The owner of the organisation changes the CEOs.', ceo.scope],
    ['revoke', { id: 'owner' }, 'The owner of the organisation changes the CEOs.', ceo.scope],
    ['revoke', { id: ceo.id }, 'This device is not allowed to do that.', member.scope],
  ];
  for (const [method, params, message, scope] of refusals)
    await expect(call(method, params, scope)).rejects.toThrow(message);
});

test('colleagues read ids in their own spelling; a member sees neither who never came nor devices of others', async () => {
  const { services, call, ceo, member } = await company();
  const left = addColleague(services, { name: 'Tim' });
  await call('revoke', { id: left.id });
  const { id } = await call('save', { name: 'Max', managerId: 'human' }, ceo.scope);
  expect(await call('revoke', { id }, ceo.scope)).toMatchObject({ status: 'revoked', managerId: 'human' });
  expect(await call('audit', { id }, ceo.scope)).toMatchObject([{ actor: 'human' }, { actor: 'human' }]);
  expect(await call('audit', { id })).toMatchObject([{ actor: ceo.id }, { actor: ceo.id }]);

  const seenBy = async (scope: CallerScope) =>
    (await call('list', {}, scope)).map((person) => [person.id, person.devices?.length]);
  expect(await seenBy(member.scope)).toEqual([
    ['owner', undefined],
    [ceo.id, undefined],
    ['human', 1],
    [left.id, undefined],
  ]);
  expect(await seenBy(ceo.scope)).toEqual([
    ['owner', undefined],
    ['human', 1],
    [id, 0],
    [member.id, 1],
    [left.id, 0],
  ]);
});

test("a person's chats are listed without what the asker has no access to", async () => {
  const { services, call, ceo, member } = await company();
  const { chats, agents } = services;
  const chat = (title: string, fields: object = {}) =>
    chats.create({ title, agentIds: [], people: [member.id], createdBy: 'human', ...fields }).id;
  chat('Company');
  chat('Private', { spaceId: agents.spaces.forKind('private')!.id });
  const left = [chat('Left owner'), chat('Left others', { humans: false, people: [member.id, ceo.id] })];
  for (const chatId of left) chats.setMembers(chatId, { remove: [member.id] }, 'system');

  const rowsFor = (scope?: CallerScope) => call('chats', { id: member.id }, scope);
  const titlesFor = async (scope?: CallerScope) => (await rowsFor(scope)).map(({ title }) => title).sort();
  expect(await titlesFor()).toEqual(['Company', 'Left others', 'Private']);
  expect(await titlesFor(ceo.scope)).toEqual(['Company', 'Left others']);
  const members = expect.arrayContaining(['Ann', 'Pia']);
  expect((await rowsFor()).at(-1)).toEqual({
    id: left[1],
    title: 'Left others',
    members,
    withOwner: false,
    left: true,
  });

  const directId = openDirectChat(services, member.id, ceo.id);
  expect((await rowsFor()).find(({ id }) => id === directId)).toMatchObject({ withOwner: false, direct: true });

  // A partner at their own PC may join what the owner is in.
  services.pcs.person = () => ceo.id;
  expect((await rowsFor()).find(({ title }) => title === 'Company')?.withOwner).toBe(false);
});
