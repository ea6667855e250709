import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { registerCalendarAsk } from '../../calendar/peers/answer-calendar-ask.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';

test('of a member’s calendar the owner reads what the company gave them, and of the rest that it takes time', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const now = company.clock.now();
  const at = (hours: number) => now + hours * hourMs;
  home.services.tasks.create({
    ...{ title: 'Print', createdBy: humanId, assigneeKind: 'human', assigneeId: ann },
    at: at(1),
  });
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
  const mara = home.services.org.create({ name: 'Mara', createdBy: humanId }).id;
  home.services.chats.create({ title: 'Launch', agentIds: [mara], people: [ann], createdBy: humanId });
  await company.meet();
  const { chats, org, tasks } = anns.services;
  const diarist = org.create({ name: 'Diarist', createdBy: humanId }).id;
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
      ...{ conversationId: id, memberId: mara, kind: 'agent', role: 'member' },
      ...{ readSeq: 0, joinedAt },
    });
    chats.setMembers(id, { remove: [diarist] }, humanId);
    company.clock.advance(1000);
    say(id, 'Secret: not yet');
  }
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
