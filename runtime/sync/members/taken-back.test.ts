import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { wakeByMember } from '../moves/wakes-of-members.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';

/** The owner's two PCs and Ann's, with the agents Mara and Ben. */
async function start() {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const { agents, chats } = home.services;
  const [mara = '', ben = ''] = ['Mara', 'Ben'].map((name) => agents.create({ name, createdBy: humanId }).id);
  const pass = async () => {
    company.clock.advance(secondMs);
    await company.settle(3000);
  };
  const say = ({ services }: { services: Services }, conversationId: string, body: string, authorId = humanId) =>
    services.chats.send({ conversationId, authorId, body });
  const textsOn = ({ services }: { services: Services }, chatId: string) =>
    services.chats.messages(chatId).flatMap(({ kind, body }) => (kind === 'text' ? body : []));
  /** What she reads on her phone, through either PC of the owner's. */
  const onPhone = ({ services }: { services: Services }) => {
    const { people } = services;
    const phone = people.authenticate(people.tokens.issue(ann, 'Phone').token);
    if (!phone) throw new Error('Ann has no access.');
    return { ...phone, secure: true };
  };
  return { company, home, office, anns, ann, mara, ben, chats, agents, pass, say, textsOn, onPhone };
}

test('a task that is taken back from a colleague closes its quest to her on each device', async () => {
  const { company, home, office, anns, ann, ben, pass, say } = await start();
  const { tasks, chats } = home.services;
  const quest = tasks.create({ title: 'Fair', kind: 'quest', assigneeId: ben, createdBy: humanId }).id;
  const part = { parentId: quest, assigneeKind: 'human', createdBy: humanId } as const;
  const [stand = '', signs = ''] = ['Stand', 'Signs'].map(
    (title) => tasks.create({ ...part, title, assigneeId: ann }).id,
  );
  await callMethod(home.services, 'chats.thread', { taskId: quest });
  say(home, quest, 'Who calls the hall?');
  await company.meet();
  expect(anns.services.tasks.repo.get(quest)?.title).toBe('Fair');

  await tasks.give(stand, ben, humanId);
  await pass();
  expect(chats.isMember(quest, ann)).toBe(true);
  await tasks.give(signs, ben, humanId);
  say(home, quest, 'She asked for too much');
  await pass();
  for (const { services } of [home, office]) {
    const open = [quest, stand, signs].filter((id) => colleagueCanSeeTask(services.db, ann, { id }));
    expect([services.chats.isMember(quest, ann), open]).toEqual([false, []]);
  }
  expect([quest, stand, signs].map((id) => anns.services.tasks.repo.get(id))).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(JSON.stringify(anns.services.db.all('SELECT * FROM messages'))).not.toContain('too much');
});

test('who is added back to a chat reads what was said while she was there, on each device, and nothing in between', async () => {
  const { company, home, office, anns, ann, mara, chats, pass, say, textsOn, onPhone } = await start();
  const chatId = chats.create({ title: 'Launch', agentIds: [mara], people: [ann], createdBy: humanId }).id;
  await company.meet(home, office);
  const stay = async (words: string, then: object) => {
    say(home, chatId, words);
    await pass();
    chats.setMembers(chatId, then, humanId);
    await pass();
  };
  await stay('First stay', { remove: [ann] });
  await stay('Without her', { add: [ann] });
  say(home, chatId, 'Second stay');
  await pass();
  const hers = ['First stay', 'Second stay'];
  for (const pc of [home, office]) {
    const page = await callMethod(pc.services, 'messages.list', { conversationId: chatId }, onPhone(pc));
    expect(page.flatMap(({ kind, body }) => (kind === 'text' ? body : []))).toEqual(hers);
  }
  // Her PC is on for the first time.
  await company.meet();
  expect(textsOn(anns, chatId)).toEqual(hers);
});

test('agents do not answer a colleague who no longer works with them, and she reads why on her own PC', async () => {
  const { company, home, anns, ann, mara, pass, say } = await start();
  const chatId = openDirectChat(home.services, ann, mara);
  await company.meet();
  const woken = () => home.services.wakes.list(mara).filter(({ conversationId }) => conversationId === chatId).length;
  say(anns, chatId, 'What is our price?');
  await pass();
  expect(woken()).toBe(1);

  const cem = home.services.agents.create({ name: 'Cem', createdBy: humanId }).id;
  home.services.agents.update(cem, { deviceId: anns.id });
  const wake = { agentId: mara, reason: 'message', conversationId: chatId } as const;
  expect(wakeByMember(home.services, ann, wake)).toMatchObject(wake);

  home.services.people.save({ id: ann, scopes: { spaces: [] } });
  expect(woken()).toBe(0);
  expect(home.services.agents.require(cem).deviceId).toBeUndefined();
  await pass();
  say(anns, chatId, 'And now?');
  await pass();
  // Her own PC wakes whom she names, too.
  expect(wakeByMember(home.services, ann, wake)).toBeUndefined();
  const notes = anns.services.chats.messages(chatId).flatMap(({ kind, body }) => (kind === 'status' ? body : []));
  expect([woken(), notes]).toEqual([
    0,
    ['No answer from Mara: Ann may no longer work with them. CEO can change that.'],
  ]);
  home.services.people.save({ id: ann, scopes: { spaces: 'all' } });
  say(anns, chatId, 'Better?');
  await pass();
  expect(woken()).toBe(1);
});

test('whoever a corrected line names hears of it, wherever it was corrected', async () => {
  const { company, home, anns, ann, mara, ben, chats, pass, say } = await start();
  const chatId = chats.create({ title: 'Launch', agentIds: [mara, ben], people: [ann], createdBy: humanId }).id;
  await company.meet();
  const woken = () => [mara, ben].map((id) => home.services.wakes.list(id).length);
  for (const pc of [home, anns]) {
    const { id } = say(pc, chatId, '@Mara Book the train');
    await pass();
    expect(woken()).toEqual([1, 0]);
    home.services.wakes.done(home.services.wakes.list(mara).map((wake) => wake.id));
    chats.markRead(chatId, ben, 99);
    pc.services.chats.edit(id, '@Ben Book the train', humanId);
    await pass();
    expect([woken(), home.services.chats.message(id)?.mentions]).toEqual([[0, 1], [ben]]);
    expect(home.services.chats.conversationStore.member(chatId, ben)?.readSeq).toBeLessThan(
      Number(home.services.chats.message(id)?.seq),
    );
    home.services.wakes.done(home.services.wakes.list(ben).map((wake) => wake.id));
  }
});

test('a colleague gets no word of a planned message before it is sent, nor of one that was cancelled', async () => {
  const { company, home, anns, ann, chats, pass } = await start();
  const chatId = chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId }).id;
  const { scheduler } = home.services;
  const { id } = scheduler.create({
    ownerId: humanId,
    kind: 'message',
    title: 'You are all fired',
    conversationId: chatId,
    spec: { at: company.clock.now() + hourMs },
  });
  await company.meet();
  const seen = () => anns.services.chats.messages(chatId).map(({ body }) => body);
  expect(seen()).toEqual(['Scheduled · a message']);
  scheduler.remove(id);
  await pass();
  expect(seen()).toEqual([]);
});

test('a member who led for a while has their old limits again, on each PC of the owner’s', async () => {
  const { company, home, office, ann, pass } = await start();
  const limits = { spaces: [], startChats: false, assignAgents: false, plans: false };
  home.services.people.save({ id: ann, scopes: limits });
  await company.meet(home, office);
  home.services.people.save({ id: ann, role: 'ceo' });
  await pass();
  expect(office.services.people.require(ann).scopes).toMatchObject({ spaces: 'all', startChats: true });
  office.services.people.save({ id: ann, title: 'Partner' });
  office.services.people.save({ id: ann, role: 'member' });
  await pass();
  for (const { services } of [home, office]) expect(services.people.require(ann).scopes).toEqual(limits);
});
