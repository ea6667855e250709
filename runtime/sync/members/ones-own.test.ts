import { expect, onTestFinished, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { registerCalendarAsk } from '../../calendar/peers/answer-calendar-ask.ts';
import { callPersonHere, callPersonOf } from '../../calls/log/call-person.ts';
import { askAfterLostKey, keyWasLost } from '../../devices/lost-key.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { captureSecret } from '../../security/secrets/capture/capture-secret.ts';
import { lineReceipts } from '../line-receipts.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { tellOfKeptSecrets } from './kept-secrets.ts';

test('of a member’s calendar the owner reads what the company gave them, and of the rest that it takes time', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const now = company.clock.now();
  const at = (hours: number) => now + hours * hourMs;
  home.services.tasks.create({ title: 'Print', createdBy: humanId, assigneeKind: 'human', assigneeId: ann, at: at(1) });
  await company.meet();
  const { tasks, calendar } = anns.services;
  tasks.create({ title: 'Job interview', createdBy: humanId, assigneeKind: 'human', at: at(3) });
  await calendar.add({ text: 'Doctor', kind: 'event', startAt: at(5) }, humanId);
  registerCalendarAsk(anns.services);
  const read = async () => {
    const { entries } = await callMethod(home.services, 'calendar.person', { id: ann, from: now, to: at(24) });
    return entries.map(({ title }) => title);
  };
  expect(await read()).toEqual(['Print', 'Busy', 'Busy']);
  // An older app there would tell all.
  const pc = home.services.pcs.store.get(anns.id);
  if (pc) home.services.pcs.store.upsert({ ...pc, caps: { version: '0.3.47' } });
  expect(await read()).toEqual(['Busy', 'Busy', 'Busy']);
});

test('on a member’s PC, the company’s agents and the member’s own meet in no chat, and one’s own is never handed over', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const mara = home.services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  home.services.chats.create({ title: 'Launch', agentIds: [mara], people: [ann], createdBy: humanId });
  await company.meet();
  const { chats, agents, tasks } = anns.services;
  const diarist = agents.create({ name: 'Diarist', createdBy: humanId }).id;
  const begin = (agentIds: string[]) => chats.create({ agentIds, createdBy: humanId }).id;
  const join = (id: string, who: string) => chats.setMembers(id, { add: [who] }, humanId);
  const say = (conversationId: string, body: string) => chats.send({ conversationId, authorId: humanId, body });

  expect(() => begin([diarist, mara])).toThrow('Diarist works for you alone');
  const [own, alone, shared] = [begin([diarist]), begin([]), begin([mara])];
  for (const id of [own, alone]) {
    say(id, 'Secret: I quit');
    expect(() => join(id, mara)).toThrow('What was said in your own chat stays on this PC.');
  }
  expect(() => join(shared, diarist)).toThrow('Diarist works for you alone');
  say(shared, 'Hello Mara');

  // An older app let them in.
  const { conversationStore } = chats;
  for (const id of [own, alone]) {
    const joinedAt = company.clock.now() + 1;
    conversationStore.upsertMember({
      conversationId: id,
      memberId: mara,
      kind: 'agent',
      role: 'member',
      readSeq: 0,
      joinedAt,
    });
    chats.setMembers(id, { remove: [diarist] }, humanId);
    company.clock.advance(1000);
    say(id, 'Secret: not yet');
  }
  // Her own agent asks her something about the company's chat.
  tasks.create({ title: 'Secret: sue them?', createdBy: diarist, assigneeKind: 'human', conversationId: shared });
  // What she said about a to-do to her own agent stays hers when the to-do no longer is.
  const todo = { title: 'Tidy up', createdBy: humanId, assigneeKind: 'human', conversationId: shared } as const;
  const { id: hidden } = tasks.create({ ...todo, private: true });
  await callMethod(anns.services, 'chats.thread', { taskId: hidden });
  join(hidden, diarist);
  company.clock.advance(1000);
  say(hidden, 'Secret: I hate it');
  await callMethod(anns.services, 'tasks.update', { id: hidden, patch: { private: false } });
  await company.meet();
  const room = ensureTaskRoom(home.services, hidden, humanId).id;
  home.services.chats.send({ conversationId: room, authorId: humanId, body: 'Which shelf?' });
  await company.settle();
  say(hidden, 'The upper one');
  await company.settle();
  const known = home.services.db.all('SELECT body AS text FROM messages UNION ALL SELECT title AS text FROM tasks');
  const texts = known.map(({ text }) => String(text));
  expect(texts.filter((text) => text.startsWith('Secret'))).toEqual([]);
  expect(texts).toEqual(expect.arrayContaining(['Hello Mara', 'Tidy up', 'The upper one']));
});

test('a line’s receipt names the PCs that were given it, on the owner’s PC and on a member’s', async () => {
  const { company, home, office, anns, ann, bob } = await CompanyOfMembers.start();
  const chat = (people: string[]) => home.services.chats.create({ agentIds: [], people, createdBy: humanId }).id;
  const [pair, all] = [chat([ann]), chat([ann, bob])];
  await company.meet();
  const receipt = async ({ services }: PlayedPc, conversationId: string) => {
    for (const { id, name } of company.pcs) {
      const entry = services.numbers.deviceByRef(id);
      if (entry) services.numbers.put({ list: 'devices', entry: { ...entry, name } });
      services.pcs.emit(id);
    }
    const { id } = services.chats.send({ conversationId, authorId: humanId, body: 'Hello' });
    await company.settle();
    return lineReceipts(services, conversationId, [id])[id];
  };
  expect(await receipt(home, pair)).toEqual({ on: ['office', 'anns'], members: [humanId, ann] });
  expect(await receipt(home, all)).toMatchObject({ on: ['office', 'anns', 'bobs'] });
  expect(await receipt(anns, pair)).toEqual({ on: ['home', 'office'], members: [humanId, 'owner'] });
  expect(await receipt(anns, all)).toMatchObject({ on: ['home', 'office', 'bobs'] });

  // She writes before she hears that she is out of the chat: the company does not take that.
  for (const pc of [home, office]) anns.cut(pc);
  home.services.chats.setMembers(all, { remove: [ann] }, humanId);
  const { id } = anns.services.chats.send({ conversationId: all, authorId: humanId, body: 'Wait' });
  await company.meet();
  expect(home.services.chats.message(id)).toBeUndefined();
  expect(lineReceipts(anns.services, all, [id])[id]?.on).not.toContain('home');
});

test('a person has one number, by whatever id the records of a PC name them', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const carl = home.services.people.save({ name: 'Carl', role: 'ceo' }).id;
  const carls = await company.join(home, 'carls', carl);
  await company.meet();
  const called = ({ services }: PlayedPc, ids: string[]) => ids.map((id) => callPersonOf(services, id));
  const people = called(home, [humanId, ann, carl]);
  expect(new Set(people).size).toBe(3);
  expect(called(carls, [humanId, ann, carl])).toEqual(people);
  expect(called(anns, ['owner', humanId, carl])).toEqual(people);
  expect([home, anns, carls].map(({ services }) => callPersonHere(services))).toEqual(people);

  // The owner is somebody else than the partner, and has not seen what was only written on the partner's PC.
  const chat = carls.services.chats.create({ agentIds: [], people: [carl, humanId], createdBy: carl }).id;
  await company.settle();
  for (const pc of [home, office]) carls.cut(pc);
  const { id } = carls.services.chats.send({ conversationId: chat, authorId: carl, body: 'Hello' });
  await company.settle();
  expect(lineReceipts(carls.services, chat, [id])[id]?.members).toEqual([carl]);
});

test('what a partner’s PC wants from a person, it asks of whoever sits there', async () => {
  const { company, home } = await CompanyOfMembers.start();
  const carl = home.services.people.save({ name: 'Carl', role: 'ceo' }).id;
  const { services } = await company.join(home, 'carls', carl);
  await company.meet();
  services.kv.set(...keyWasLost, { known: true }, 1);
  askAfterLostKey(services);
  expect(services.tasks.list().map(({ title, assigneeId }) => [title, assigneeId])).toEqual([
    ['Let your other devices join again', carl],
  ]);
});

test('a member’s PC that was removed says that nothing reaches the company’s owner any more', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  await company.meet();
  await company.part(anns, home, ann, true);
  const write = callMethod(anns.services, 'chats.create', { agentIds: [], people: ['owner'] });
  await expect(write).rejects.toThrow('nobody would get what you write here');
});

test('a member’s secret goes into no chat of the company, where its agents would get the line without it', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const { id } = home.services.chats.create({ agentIds: [], people: [ann], createdBy: humanId });
  const { id: own } = anns.services.chats.create({ agentIds: [], createdBy: humanId });
  await company.meet();
  const capture = (conversationId: string) =>
    callMethod(anns.services, 'secrets.capture', { conversationId, clientId: conversationId, value: 'correct-horse' });
  const send = (conversationId: string, secret: string) =>
    callMethod(anns.services, 'messages.send', { conversationId, body: 'Here is the login', secrets: [secret] });
  expect(await send(own, (await capture(own)).id)).toMatchObject({ body: 'Here is the login' });
  await expect(capture(id)).rejects.toThrow('belongs to the company');
  // Captured by an older app, it waits in the draft.
  const { id: secret } = await captureSecret(anns.services, {
    conversationId: id,
    clientId: 'c',
    value: 'correct-horse',
  });
  await expect(send(id, secret)).rejects.toThrow('Your secrets stay on this PC');

  onTestFinished(tellOfKeptSecrets(anns.services));
  for (const conversationId of [own, id])
    await callMethod(anns.services, 'messages.send', { conversationId, body: 'The password is correct-horse' });
  await company.settle();
  const lines = ({ services }: PlayedPc, chatId: string) => services.chats.messages(chatId).map(({ body }) => body);
  expect(lines(anns, own)).toHaveLength(2);
  expect(lines(home, id)).toEqual([expect.stringMatching(/^The password is secret:/)]);
  expect(lines(anns, id)).toEqual([...lines(home, id), expect.stringContaining('stays on your PC')]);
});

test('a member’s own to-do goes into no task of the company, and their own agent to none of its PCs', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const todo = { assigneeKind: 'human', createdBy: humanId } as const;
  const { id: fair } = home.services.tasks.create({ ...todo, title: 'Fair', kind: 'quest', assigneeId: ann });
  await company.meet();
  const { id } = anns.services.tasks.create({ ...todo, title: 'Look for another job' });
  const move = callMethod(anns.services, 'tasks.update', { id, patch: { parentId: fair } });
  await expect(move).rejects.toThrow('They stay apart');
  const diarist = anns.services.agents.create({ name: 'Diarist', createdBy: humanId }).id;
  const go = callMethod(anns.services, 'agents.update', { id: diarist, patch: { deviceId: home.id } });
  await expect(go).rejects.toThrow("is not the person's own");
});
