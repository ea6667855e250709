import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { keepDefaultChats } from './direct/default-chats.ts';
import { directChatIdOf, openDirectChat } from './direct/open-direct-chat.ts';
import { setChatParent } from './sub-chats.ts';

test('the lead is the one asked for, else a manager, else the creator, else the highest', async () => {
  const { services, chat, mara, ben, ida, theo } = await testCompany();
  const head = services.agents.create({ name: 'Head', mode: 'manager', createdBy: 'human' }).id;
  const leadOf = (agentIds: string[], more = {}) => services.chats.lead(chat(agentIds, more));
  expect(leadOf([mara, ben], { lead: ben })).toBe(ben);
  expect(leadOf([head, ben, mara])).toBe(mara);
  expect(leadOf([theo, head], { createdBy: theo })).toBe(head);
  expect(leadOf([theo, ida], { createdBy: ida })).toBe(ida);
  expect(leadOf([ben, theo])).toBe(theo);
  expect(leadOf([ida, ben])).toBe(ida);
});

test('member changes are told in the chat, settle the lead, and happen whole or not at all', async () => {
  const { services, chat, say, mara, ben, ida, ann } = await testCompany();
  const room = chat([mara, ben]);
  say(room, 'Before');
  expect(() => services.chats.setMembers(room, { add: [ida, 'nobody'] }, 'human')).toThrow('Agent not found.');
  expect(services.chats.isMember(room, ida)).toBe(false);

  const members = services.chats.setMembers(
    room,
    { add: [ben, ida, ann], remove: [mara, 'nobody'], lead: ida },
    'human',
  );
  const told = services.chats.messages(room, { afterSeq: 1 }).map(({ body }) => body);
  expect(told).toEqual(['Added Ida', 'Added Ann', 'Removed Mara', 'Ida leads this chat now']);
  expect(Object.fromEntries(members.map(({ memberId, role, readSeq }) => [memberId, `${role} ${readSeq}`]))).toEqual({
    human: 'owner 1',
    [ann]: 'member 1',
    [ben]: 'member 0',
    [ida]: 'lead 0',
  });
  services.chats.setMembers(room, { remove: [ida] }, 'human', { quiet: true });
  expect(services.chats.summary(room)).toMatchObject({
    lastSeq: 5,
    members: [{}, {}, { memberId: ben, role: 'lead' }],
  });
});

test("a chat among colleagues is the owner's too once the owner is added", async () => {
  const { services, chat, ann } = await testCompany();
  expect(() => chat([], { humans: false })).toThrow('A chat needs at least one member.');
  const room = chat([], { humans: false, people: [ann], createdBy: ann });
  expect(services.chats.get(room)?.settings).toEqual({ peopleChat: true });
  services.chats.setMembers(room, { add: ['human'] }, ann);
  expect(services.chats.get(room)?.settings).toEqual({});
  expect(services.chats.messages(room)[0]?.meta.status?.details).toEqual({
    memberId: 'human',
    by: ann,
    takeover: true,
  });
});

test('two members have one one-to-one chat, which stays two and dissolves when one leaves', async () => {
  const { services, chat, ben, ida, theo } = await testCompany();
  const [old, budget] = [chat([ida], { title: 'Ida' }), chat([ben], { title: 'Budget' })];
  expect(openDirectChat(services, 'human', ida)).toBe(old);
  const direct = openDirectChat(services, 'human', ben);
  expect(direct).not.toBe(budget);
  expect(openDirectChat(services, ben, 'human')).toBe(direct);
  expect(() => openDirectChat(services, ben, ben)).toThrow('Choose someone else.');
  expect(() => openDirectChat(services, ben, 'per_unknown00')).toThrow('This person is not in the organisation.');

  expect(() => services.chats.setMembers(direct, { add: [theo] }, 'human')).toThrow('A 1:1 stays two.');
  expect(() => services.chats.setMembers(direct, { add: [theo] }, ben)).toThrow(
    'This 1:1 stays between the two of us.',
  );
  services.chats.setMembers(direct, { remove: [ben] }, 'human');
  expect([services.chats.get(direct)?.title, services.chats.get(direct)?.settings]).toEqual([
    'Ben',
    { wasDirect: true },
  ]);
});

test("an agent's default chat comes, is archived and returns with the agent", async () => {
  const { services, ben, ida, theo } = await testCompany();
  const state = (agentId: string) => {
    const chat = services.chats.get(directChatIdOf(services, 'human', agentId) ?? '');
    return chat ? (chat.archivedAt ? 'archived' : 'listed') : 'none';
  };
  openDirectChat(services, 'human', theo);
  services.agents.archive(theo);
  services.chats.archive(openDirectChat(services, 'human', ida));
  const stop = keepDefaultChats(services);
  expect([ben, ida, theo].map(state)).toEqual(['listed', 'archived', 'archived']);

  const hired = services.agents.create({ name: 'Nora', createdBy: 'human' }).id;
  services.agents.archive(ben);
  services.agents.restore(theo);
  services.agents.update(ida, { role: 'What the person archived stays archived' });
  await Promise.resolve();
  expect([hired, ben, theo, ida].map(state)).toEqual(['listed', 'archived', 'listed', 'archived']);

  services.agents.restore(ben);
  stop();
  await Promise.resolve();
  expect([state(ben), services.log.problems()]).toEqual(['archived', []]);
});

test('the start of a member’s PC opens no chats with the agents of the company', async () => {
  const { services, mara, ben } = await testCompany();
  services.kv.set('sync.origin', `agents/${mara}`, 'danas', 0);
  keepDefaultChats(services)();
  expect([mara, ben].map((agent) => directChatIdOf(services, 'human', agent) !== undefined)).toEqual([false, true]);
});

test('chats that were archived stay so when the ids of all agents move', async () => {
  const { services, ida } = await testCompany();
  const direct = openDirectChat(services, 'human', ida);
  const stop = keepDefaultChats(services);
  services.chats.archive(direct);
  const office = { n: 1, user: 1, kind: 'pc', name: 'Office', ref: 'office', commOnly: false, addedAt: 0 } as const;
  const { ids } = await services.numbers.exchange(async () => ({ users: [], devices: [office] }));
  const moved = Object.fromEntries(ids);
  services.agents.update(moved[ida] ?? '', { role: 'Looks after the books' });
  await Promise.resolve();
  expect(services.chats.get(moved[direct] ?? '')?.archivedAt).toBeDefined();
  stop();
});

test('sub-chats are one level deep, and moved only by members', async () => {
  const { services, chat, ben, ida } = await testCompany();
  const [top, sub, third] = [chat([ida]), chat([ben]), chat([ben])] as const;
  const move = (id: string, parentId: string | null, actor = 'human') =>
    setChatParent(services, id, parentId, actor).settings.parentId;
  expect([move(sub, top), move(third, sub), move(third, null)]).toEqual([top, top, undefined]);
  expect(() => move(top, top)).toThrow('not under itself');
  expect(() => move(top, sub)).toThrow('sub-chats of its own');
  expect(() => move(third, chat([ben], { settings: { system: true } }))).toThrow('belongs to the app');
  expect(() => move(third, sub, ben)).toThrow(`I am not a member of chat ${top}.`);
  expect(() => services.chats.update(third, { settings: { parentId: 'gone' } }, 'human')).toThrow('gone not found');
});
