import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { openDirectChat } from '../chats/direct/open-direct-chat.ts';
import { ensureTaskRoom } from '../task-rooms/task-room.ts';

test('whoever is taken back reads on their phone what was said while they were there, and nothing in between', async () => {
  const { services, mara, ann, chat, say } = await testCompany();
  const { people, clock } = services;
  const [group, direct] = [chat([mara], { people: [ann] }), openDirectChat(services, humanId, ann)];
  const sayAll = (words: string) => {
    for (const chatId of [group, direct]) say(chatId, words, { deliver: false });
    clock.advance(1000);
  };
  const returnOfAnn = () => {
    people.takeBack(ann);
    people.joinedWith(ann, { id: 'phone', name: 'Phone' });
    clock.advance(1000);
  };
  sayAll('First stay');
  for (const stay of ['Second', 'Third']) {
    people.revoke(ann);
    clock.advance(1000);
    for (let n = 0; n < 5; n++) sayAll('Without her');
    returnOfAnn();
    sayAll(`${stay} stay`);
  }

  const phone = people.authenticate(people.tokens.issue(ann, 'Phone').token)!;
  const scope = { ...phone, secure: true };
  const read = async (conversationId: string) => {
    const bodies: string[] = [];
    for (let beforeSeq: number | undefined; ; ) {
      const page = await callMethod(services, 'messages.list', { conversationId, beforeSeq, limit: 2 }, scope);
      bodies.unshift(...page.flatMap(({ kind, body }) => (kind === 'text' ? body : [])));
      if (page.length < 2) return bodies;
      beforeSeq = page[0]?.seq;
    }
  };
  for (const id of [group, direct]) expect(await read(id)).toEqual(['First stay', 'Second stay', 'Third stay']);
  const found = await callMethod(services, 'chats.search', { text: 'without' }, scope);
  expect(found).toEqual([]);
});

test('whoever is taken back is not in the room of work that went to others as they left', async () => {
  const { services, ann } = await testCompany();
  const { tasks, people, clock, chats } = services;
  const quest = tasks.create({ title: 'Fair', kind: 'quest', createdBy: humanId }).id;
  const { id } = tasks.create({ title: 'Stand', parentId: quest, assigneeKind: 'human', createdBy: humanId });
  ensureTaskRoom(services, quest, humanId);
  await tasks.give(id, ann, humanId);
  expect(chats.isMember(quest, ann)).toBe(true);
  clock.advance(1000);
  people.revoke(ann);
  clock.advance(1000);
  people.takeBack(ann);
  people.joinedWith(ann, { id: 'phone', name: 'Phone' });
  expect(chats.isMember(quest, ann)).toBe(false);
});
