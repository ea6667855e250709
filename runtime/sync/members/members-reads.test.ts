import { expect, test } from 'vitest';
import { companyRoomId, humanId, systemId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { unreadBy } from '../../storage/chats/line-conditions.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { shareMembersReads } from './members-reads.ts';

test('what a member reads on a phone is read on their own PC, and the other way round, also after a day apart', async () => {
  const { company, home, anns, ann, bob } = await CompanyOfMembers.start();
  for (const { services } of company.pcs) shareMembersReads(services);
  await company.meet();
  const { chats } = home.services;
  const id = chats.create({ title: 'Launch', agentIds: [], people: [ann, bob], createdBy: humanId }).id;
  const say = async (body: string) => {
    chats.send({ conversationId: id, authorId: humanId, body });
    await company.settle();
  };
  /** The company's PC keeps for their phones what stands in its own records. */
  const onPhoneOf = (person: string) => {
    const readSeq = chats.members(id).find(({ memberId }) => memberId === person)?.readSeq ?? 0;
    return (chats.get(id)?.lastSeq ?? 0) - readSeq;
  };
  const unread = async () => [onPhoneOf(ann), (await callMethod(anns.services, 'chats.get', { id })).unread];
  const readOnPhone = () => chats.markRead(id, ann, chats.get(id)?.lastSeq ?? 0);
  const readOnPc = () => callMethod(anns.services, 'chats.markRead', { id, seq: anns.services.chats.get(id)?.lastSeq });

  await say('One');
  expect(await unread()).toEqual([1, 1]);
  readOnPhone();
  await company.settle();
  expect(await unread()).toEqual([0, 0]);
  await say('Two');
  await readOnPc();
  await company.settle();
  expect(await unread()).toEqual([0, 0]);

  await say('Three');
  for (const pc of company.pcs) if (pc !== anns) anns.cut(pc);
  readOnPhone();
  // Begun, and read to its end, before her PC hears of it.
  const newId = chats.create({ title: 'Fair', agentIds: [], people: [ann], createdBy: humanId }).id;
  chats.send({ conversationId: newId, authorId: humanId, body: 'Four' });
  chats.markRead(newId, ann, chats.get(newId)?.lastSeq ?? 0);
  await company.settle();
  expect(await unread()).toEqual([0, 1]);
  await company.meet();
  expect(await unread()).toEqual([0, 0]);
  expect((await callMethod(anns.services, 'chats.get', { id: newId })).unread).toBe(0);
  expect(onPhoneOf(bob)).toBe(3);
});

test('a line that is read as it comes is read on each of their PCs, in the company room too', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const second = await company.join(home, 'second', ann);
  for (const { services } of company.pcs) shareMembersReads(services);
  const { chats } = home.services;
  chats.setMembers(companyRoomId, { add: [ann] }, humanId);
  const id = chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId }).id;
  await company.meet();
  // No other PC tells of it later.
  office.loseAll();
  for (const conversationId of [id, companyRoomId]) {
    chats.send({ conversationId, authorId: humanId, body: 'One' });
    chats.markRead(conversationId, ann, chats.get(conversationId)?.lastSeq ?? 0);
  }
  await company.settle();
  for (const { services } of [anns, second]) {
    const there = (await callMethod(services, 'chats.list', {})).filter(({ ofCompany }) => ofCompany);
    const room = await callMethod(services, 'chats.get', { id: 'ch_employers_company_room' });
    expect([...there, room].map(({ last, unread }) => [last?.body, unread])).toEqual([
      ['One', 0],
      ['One', 0],
    ]);
  }
});

test('what two people read at one time at different PCs is read at each', async () => {
  const { company, home, office, ann } = await CompanyOfMembers.start();
  await company.meet();
  const { id } = home.services.chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId });
  home.services.chats.send({ conversationId: id, authorId: systemId, body: 'Hello' });
  await company.settle();
  home.services.chats.markRead(id, ann, 1);
  office.services.chats.markRead(id, humanId, 1);
  await company.settle();
  const marks = ({ services }: PlayedPc) => Object.fromEntries(services.chats.conversationStore.readMarks(id));
  expect([home, office].map(marks)).toEqual([home, office].map(() => ({ [humanId]: 1, [ann]: 1 })));
});

test('the company neither learns nor changes what a member has read in private chats, and is told of many at once', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  for (const { services } of company.pcs) shareMembersReads(services);
  const own = anns.services.chats;
  const agent = anns.services.agents.create({ name: 'Ida', createdBy: humanId }).id;
  const { id } = own.create({ title: 'Diary', agentIds: [agent], createdBy: humanId });
  const line = own.send({ conversationId: id, authorId: agent, authorKind: 'agent', body: 'Dear Ann' });
  for (let n = 0; n < 30; n++)
    home.services.chats.create({ title: `${n}`, agentIds: [], people: [ann], createdBy: humanId });
  const told: unknown[] = [];
  company.onSaid = ({ method, what }) => method === 'people.reads' && told.push(what);
  await company.meet();
  const calls = told.length;
  const asked = (mark: string) => home.services.devices.call(anns.id, 'people.reads', { reads: { [id]: mark } });
  expect(await asked(line.id)).toEqual({ reads: {} });
  expect((await callMethod(anns.services, 'chats.get', { id })).unread).toBe(1);
  expect(calls).toBeLessThan(20);
});

test('a partner’s mark comes to their PC, and the owner’s to nobody', async () => {
  const { company, home } = await CompanyOfMembers.start();
  const lea = home.services.people.save({ name: 'Lea', role: 'ceo' }).id;
  company.clock.advance(1000);
  const leas = await company.join(home, 'leas', lea);
  for (const { services } of company.pcs) shareMembersReads(services);
  await company.meet();
  const { chats } = home.services;
  const id = chats.create({ title: 'Launch', agentIds: [], people: [lea], createdBy: humanId }).id;
  chats.send({ conversationId: id, authorId: humanId, body: 'Hello' });
  await company.settle();
  const unread = async () => (await callMethod(leas.services, 'chats.get', { id })).unread;
  expect(await unread()).toBe(1);
  const told: string[] = [];
  company.onSaid = ({ method, what }) => method === 'people.reads' && told.push(JSON.stringify(what));
  for (const person of [lea, humanId]) chats.markRead(id, person, chats.get(id)?.lastSeq ?? 0);
  await company.settle();
  expect(await unread()).toBe(0);
  expect(told.filter((what) => what.includes(`"${humanId}"`))).toEqual([]);
  expect(told).not.toEqual([]);
});

test('who writes while cut off has not read what the others said meanwhile', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  for (const { services } of company.pcs) shareMembersReads(services);
  await company.meet();
  const { chats } = home.services;
  const id = chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId }).id;
  await company.settle();
  for (const pc of company.pcs) if (pc !== anns) anns.cut(pc);
  for (const body of ['One', 'Two']) chats.send({ conversationId: id, authorId: humanId, body });
  company.clock.advance(1000);
  anns.services.chats.send({ conversationId: id, authorId: humanId, body: 'From the train' });
  await company.meet();
  const readSeq = chats.members(id).find(({ memberId }) => memberId === ann)?.readSeq ?? 0;
  const onPhone = chats.messages(id).filter(({ seq, authorId }) => seq > readSeq && authorId !== ann);
  expect([onPhone.length, (await callMethod(anns.services, 'chats.get', { id })).unread]).toEqual([2, 2]);
});

test('what a member has read at one PC of the company says nothing of what another one alone had', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  for (const { services } of company.pcs) shareMembersReads(services);
  const id = home.services.chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId }).id;
  await company.meet();
  for (const pc of company.pcs) if (pc !== home) home.cut(pc);
  const say = ({ services }: PlayedPc, body: string) => {
    company.clock.advance(1000);
    services.chats.send({ conversationId: id, authorId: humanId, body });
  };
  say(home, 'At home');
  say(office, 'At the office');
  await company.settle();
  await callMethod(anns.services, 'chats.markRead', { id, seq: anns.services.chats.get(id)?.lastSeq });
  await company.meet();
  const unread = ({ services }: PlayedPc) => {
    const sql = `SELECT body FROM members own JOIN messages m USING (conversation_id)
      WHERE conversation_id = ? AND member_id = ? AND author_id <> member_id AND ${unreadBy('own')}`;
    return services.db.all(sql, [id, services === anns.services ? humanId : ann]).map(({ body }) => body);
  };
  expect([home, office, anns].map(unread)).toEqual([['At home'], ['At home'], ['At home']]);
});
