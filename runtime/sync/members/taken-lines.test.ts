import { expect, test } from 'vitest';
import { quoteHiddenText } from '../../../common/chats/line-rules.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import { humanId, newId } from '../../../common/ids.ts';
import type { LineCall, MessageMeta } from '../../../common/records/message.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { callingCompany, connection } from '../../calls/log/calls.test-support.ts';
import { joinNoteLine } from '../../calls/log/join-note.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { fireSchedule } from '../../tasks/schedules/fire-schedule.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';
import { takenLine } from './taken-lines.ts';

test('a member’s words enter a call from a device of theirs that is in it, and are else a line like others', async () => {
  const { services, calls, seat, mara, ann, chat } = await callingCompany();
  const conversationId = chat([mara], { people: [ann] });
  const callId = calls.start(conversationId, seat('pc'), connection().signal);
  const device = { participant: 'device:pc', name: "Ann's PC", pc: 'anns' };
  services.chats.send(joinNoteLine(conversationId, { callId, device, left: false }));

  const taken = (call: Partial<LineCall>, deviceId = 'anns') => {
    const meta = toJson({ call: { id: callId, participant: 'device:pc', name: 'Dana', relay: true, ...call } });
    const said = { author_id: 'human', author_kind: 'human', kind: 'text', state: 'final', body: 'Hi.', silent: 1 };
    const state = { ...said, conversation_id: conversationId, created_at: 1, meta };
    const line = takenLine(services, newId('msg', services.clock.now()), state, { personId: ann, deviceId });
    return [line?.silent, jsonObject<MessageMeta>(line?.meta)?.call];
  };
  expect(taken({})).toEqual([1, { id: callId, participant: 'device:pc', name: "Ann's PC", relay: true }]);
  const others = [taken({ participant: 'device:phone' }), taken({ id: 'call_other' }), taken({}, 'bobs')];
  expect(others).toEqual(others.map(() => [0, undefined]));
});

test('a long answer of an agent that works on a member’s PC comes whole', async () => {
  const { services, mara, ann, chat } = await callingCompany();
  const conversationId = chat([mara], { people: [ann] });
  services.db.run('UPDATE agents SET device_id = ? WHERE id = ?', ['anns', mara]);
  const taken = (author: object, length: number) => {
    const said = {
      kind: 'text',
      state: 'final',
      conversation_id: conversationId,
      created_at: 1,
      body: 'x'.repeat(length),
    };
    const id = newId('msg', services.clock.now());
    return takenLine(services, id, { ...said, ...author }, { personId: ann, deviceId: 'anns' })?.body?.toString()
      .length;
  };
  const [agent, person] = [
    { author_id: mara, author_kind: 'agent' },
    { author_id: 'human', author_kind: 'human' },
  ];
  expect([taken(agent, 150_000), taken(person, 100_000), taken(person, 100_001)]).toEqual([
    150_000,
    100_000,
    undefined,
  ]);
});

test('whoever wrote offline into a chat that is deleted meanwhile is told that nobody read it', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const chat = (title: string) =>
    home.services.chats.create({ title, people: [ann], humans: true, agentIds: [], createdBy: humanId }).id;
  const [launch, garden] = [chat('Launch'), chat('Garden')];
  await company.meet();
  const say = (conversationId: string, body: string) =>
    anns.services.chats.send({ conversationId, authorId: humanId, body });
  say(garden, 'I water the roses');
  await company.settle();
  const notices: unknown[] = [];
  anns.services.bus.on('notify', (notice) => notices.push(notice));

  anns.cut(home);
  for (const pc of company.pcs) anns.cut(pc);
  say(launch, 'I take the van');
  for (const id of [launch, garden]) home.services.chats.remove(id);
  // On a slow link, her PC hears that the line went there before it hears of the removal.
  const [there, here] = [home.services.sync.records, anns.services.sync];
  for (const { records } of [there.services.sync, here]) records.settle();
  for (const held of [there.vector(), { ...there.vector(), ...here.records.vector() }])
    here.links.gossip.heard(here.records.peer(home.id)!, held);
  await company.meet();
  expect([launch, garden].map((id) => anns.services.chats.get(id))).toEqual([undefined, undefined]);
  expect(notices).toMatchObject([
    { body: expect.stringMatching(/^"Launch.*" was deleted before it arrived\. I take the van$/) },
  ]);
});

test('a line that went with its chat is told of where it was written, and only when it had not reached the PC that deleted it', async () => {
  const { company, home, office, bobs, bob } = await CompanyOfMembers.start();
  const spare = await company.join(home, 'spare');
  const notices: string[] = [];
  for (const { name, services } of [office, spare]) services.bus.on('notify', () => notices.push(name));
  const apart = { 'Bob was off': [bobs], 'home, too': [bobs, home] };
  for (const [title, off] of Object.entries(apart)) {
    const chat = { title, people: [bob], humans: true, agentIds: [], createdBy: humanId };
    const conversationId = home.services.chats.create(chat).id;
    await company.meet();
    for (const pc of off) pc.loseAll();
    office.services.chats.send({ conversationId, authorId: humanId, body: 'Hello' });
    await company.settle();
    expect(spare.services.chats.messages(conversationId)).toHaveLength(1);
    home.services.chats.remove(conversationId);
    await company.meet();
    expect(notices).toEqual(off.includes(home) ? ['office'] : []);
  }
});

test('a planned message that three PCs sent apart, one with other words, has one text and one note of the change', async () => {
  const { company, home, office } = await CompanyOfMembers.start();
  const pcs = [home, office, await company.join(home, 'spare')];
  const { agents, chats, scheduler } = home.services;
  const mara = agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = chats.create({ title: 'Launch', agentIds: [mara], createdBy: humanId }).id;
  const plannedAt = company.clock.now() + hourMs;
  const planned = { kind: 'message', title: 'Order a cake', spec: { at: plannedAt }, conversationId } as const;
  const { id } = scheduler.create({ ...planned, ownerId: humanId });
  await company.meet();
  for (const pc of pcs) pc.loseAll();
  office.services.scheduler.update(id, { payload: { body: 'Order a pie' } });
  company.clock.advance(hourMs);
  for (const { services } of pcs) {
    fireSchedule(services, services.scheduler.require(id), plannedAt);
    company.clock.advance(1000);
  }
  await company.meet(...pcs);
  const texts = pcs.map(({ services }) => services.chats.messages(conversationId).map(({ body }) => body));
  const read = [expect.stringMatching(/^Message #\d was edited$/), 'Order a cake', 'Scheduled · a message'];
  expect(texts.map((bodies) => bodies.sort())).toEqual([read, read, read]);
});

test('a quote stays hidden from a colleague whom one PC let into a quest while another moved its task there', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const { tasks, chats } = home.services;
  const conversationId = chats.create({ title: 'Secret', agentIds: [], createdBy: humanId }).id;
  const line = chats.send({ conversationId, authorId: humanId, body: 'Fire Bo' });
  const quest = tasks.create({ title: 'Fair', kind: 'quest', createdBy: humanId }).id;
  ensureTaskRoom(home.services, quest);
  const typed = { clientId: 'c', text: 'Do it tomorrow 15:00', from: { message: line.id } };
  const { id = '' } = (await callMethod(home.services, 'tasks.addLine', typed)).tasks[0] ?? {};
  await company.meet();
  home.loseAll();
  tasks.update(id, { parentId: quest }, humanId);
  office.services.chats.setMembers(quest, { add: [ann] }, humanId);
  await company.meet();
  expect(anns.services.tasks.get(id)?.notes).toBe(quoteHiddenText);
});
