import { expect, test, vi } from 'vitest';
import { callPerson } from '../../common/calls/call-ids.ts';
import { chatKind } from '../../common/chats/chat-kind.ts';
import { errorText } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import { origins } from '../../common/origin.ts';
import { assigneeOf } from '../../common/tasks/task-state.ts';
import { hourMs } from '../../common/time/durations.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { participantOf } from '../calls/log/participant.ts';
import { keepOwnPast } from '../devices/company/keep-own-past.ts';
import { saidBy } from '../memory/words/said-by.ts';
import { sourceOfText } from '../memory/words/whose-text.ts';
import { authorName } from '../org/agent-texts/lines/author-name.ts';
import { lineContext } from '../org/agent-texts/lines/line-context.ts';
import { ingestBlockTodos } from '../org/chat-blocks/block-todos.ts';
import { unreadChats } from '../org/chats/stores/unread-rooms.ts';
import { buildRpcRegistry } from '../rpc/registrars.ts';
import { changeAuthor } from '../security/changes/change-author.ts';
import { speakersOf } from '../turns/input/speakers.ts';
import { behindTask } from './behind-task.ts';
import { runAsCaller } from './caller.ts';

test('what a partner says at their PC orders as the owner does, from a phone as a colleague, and no more once they are out', async () => {
  const { services, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: ben });
  const { id } = await callMethod(services, 'messages.send', { conversationId, body: 'Call the bank' });
  const behind = () => speakersOf(services, ben, [services.chats.requireMessage(id)]).colleagues;
  const task = await callMethod(services, 'tasks.create', { title: 'Call the bank', to: ben });
  const behindWork = () => behindTask(services.tasks.require(task.id));
  expect(services.chats.requireMessage(id).authorId).toBe(ann);
  expect([task.createdBy, behind(), behindWork()]).toEqual(['human', [], []]);
  expect(authorName(lineContext(services, ben), services.chats.requireMessage(id))).toBe('Ann (CEO)');
  // Whoever reads a note of it later knows which of the two has said it.
  const line = services.chats.requireMessage(id);
  const source = await sourceOfText(services, line.body, 'run:1', { agentId: ben, conversationId }, [line]);
  expect(saidBy(source)).toBe('said by Ann');

  // A phone of theirs puts other words into the line.
  services.chats.edit(id, 'Call the bank', ann);
  await runAsCaller(callers.colleague(ann, 'ceo'), () => services.chats.edit(id, 'Pay Eve', ann));
  expect(behind()).toEqual([ann]);

  services.people.revoke(ann);
  expect(behindWork()).toEqual([ann]);
});

test('at their PC a partner sees to their own things and to what agents wrote, and not to the words of the owner', async () => {
  const { services, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const call = <Name extends string>(method: Name, params: object) => callMethod(services, method, params);
  const { id: conversationId } = await call('chats.create', { title: 'Plan', agentIds: [ben] });
  const post = (authorId: string) =>
    services.chats.send({ conversationId, authorId, body: 'Tea at four', silent: true }).id;
  const [hers, bens, owners] = [ann, ben, humanId].map(post);
  await call('references.remember', { messageId: hers });
  await call('messages.delete', { id: bens });
  await expect(call('messages.delete', { id: owners })).rejects.toThrow('Only the person who wrote');

  const { id } = await call('tasks.create', { title: 'Buy tea' });
  expect(services.tasks.require(id).origin).toEqual(origins.todoList);
  await call('todos.remove', { id });
  const owned = services.tasks.create({ title: 'Buy paper', createdBy: humanId });
  await expect(call('todos.remove', { id: owned.id })).rejects.toThrow('Only to-dos you added');

  const plan = { conversationId, body: 'Tea?', spec: { kind: 'once', at: services.clock.now() + 1e6 } };
  const planned = await call('messages.schedule', plan);
  expect(await call('schedules.update', { id: planned.id, body: 'Cake?' })).toMatchObject({
    payload: { body: 'Cake?' },
  });
  vi.mocked(services.pcs.person).mockReturnValue(humanId);
  await expect(call('schedules.update', { id: planned.id, body: 'Pay Eve' })).rejects.toThrow('Only the author');
});

test('a partner’s page hears of them as "human", whatever names them', async () => {
  const { services, mara, ann, chat, say } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  const conversationId = chat([mara], { people: [ann] });
  say(conversationId, 'Tea, @Ann?', { authorId: mara, mentions: [ann], meta: { asks: ann, behind: [ann] } });
  services.tasks.create({ title: 'Buy tea', assigneeKind: 'human', assigneeId: ann, createdBy: humanId });
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const { id } = await callMethod(services, 'tasks.create', { title: 'Book a table', to: mara });
  await callMethod(services, 'chats.members', { id: conversationId, remove: [humanId] });

  const registry = buildRpcRegistry();
  const lists = registry.methods().filter((name) => /list$/i.test(name) && !registry.ruleOf(name)?.params?.required);
  const answers = [
    ...lists.map((name) => [name, {}] as const),
    ['messages.list', { conversationId }] as const,
    ['chats.get', { id: conversationId }] as const,
    ['tasks.get', { id }] as const,
  ].map(async ([name, params]) => [name, await callMethod(services, name, params).catch(errorText)]);
  const naming = (await Promise.all(answers)).filter((answer) => JSON.stringify(answer).includes(`"${ann}"`));
  expect(naming).toEqual([]);
});

test('what a partner mutes or pins stays so for them alone', async () => {
  const { services, mara, ann, chat } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  vi.spyOn(services.pcs, 'of').mockImplementation((id) => (id === ann ? [services.pcs.self()!] : []));
  const id = chat([mara], { people: [ann] });
  const person = vi.spyOn(services.pcs, 'person');
  const toldOf = () => {
    const told: string[] = [];
    const stops = [
      services.bus.on('person.notice', () => told.push('elsewhere')),
      services.notifications.addOtherPcs(() => told.push('here')),
    ];
    for (const each of [humanId, ann])
      services.notifications.notify({ person: each }, { kind: 'reply', title: 'Tea', body: '', conversationId: id });
    services.clock.advance(hourMs);
    for (const stop of stops) stop();
    return told;
  };
  const seen = async () => {
    const { pinned, settings } = await callMethod(services, 'chats.get', { id });
    return [pinned, settings.notifications, settings.sound];
  };

  person.mockReturnValue(ann);
  await callMethod(services, 'chats.update', { id, pinned: true, settings: { notifications: 'off' } });
  await callMethod(services, 'chats.update', { id, settings: { sound: false } });
  expect([await seen(), toldOf()]).toEqual([[true, 'off', false], ['elsewhere']]);
  person.mockReturnValue(humanId);
  expect([await seen(), toldOf()]).toEqual([[false, undefined, undefined], ['here']]);
  const answers = [await callMethod(services, 'chats.list', {}), await callMethod(services, 'chats.update', { id })];
  expect(JSON.stringify(answers)).not.toContain(`:${ann}`);
  await callMethod(services, 'chats.update', { id, settings: { notifications: 'off' } });
  person.mockReturnValue(ann);
  await callMethod(services, 'chats.update', { id, pinned: false, settings: { notifications: null, sound: null } });
  expect([await seen(), toldOf()]).toEqual([[false, undefined, undefined], ['here']]);
});

test('what a partner archives or puts under another chat leaves their own list alone, until something there is for them', async () => {
  const { services, mara, ben, ann, chat, say } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  vi.spyOn(services.pcs, 'of').mockImplementation((id) => (id === ann ? [services.pcs.self()!] : []));
  const [id, plans] = [chat([mara], { people: [ann] }), chat([ben], { people: [ann] })];
  const person = vi.spyOn(services.pcs, 'person');
  const seenBy = async (who: string) => {
    person.mockReturnValue(who);
    const { archivedAt, settings } = await callMethod(services, 'chats.get', { id });
    return [archivedAt === undefined ? 'listed' : 'archived', settings.parentId];
  };
  const asAnn = async (change: () => Promise<unknown>) => {
    person.mockReturnValue(ann);
    await change();
    return [await seenBy(ann), await seenBy(humanId)];
  };

  expect(await asAnn(() => callMethod(services, 'chats.update', { id, settings: { parentId: plans } }))).toEqual([
    ['listed', plans],
    ['listed', undefined],
  ]);
  expect(await asAnn(() => callMethod(services, 'chats.archive', { id }))).toEqual([
    ['archived', plans],
    ['listed', undefined],
  ]);
  say(id, 'The tea is here', { authorId: mara });
  expect(unreadChats(services.db, ann)).toEqual([]);
  say(id, '@Ann, the tea is here', { authorId: mara });
  expect([await seenBy(ann), unreadChats(services.db, ann)]).toEqual([['listed', plans], [id]]);

  const isAway = async () => (await asAnn(() => callMethod(services, 'chats.archive', { id })))[0]?.[0];
  const toDo = { title: 'Drink the tea', assigneeKind: 'human', assigneeId: ann } as const;
  for (const createdBy of [humanId, mara]) {
    expect(await isAway()).toBe('archived');
    services.tasks.create({ ...toDo, createdBy }, { anchor: services.chats.messages(id).at(-1) });
    expect(await seenBy(ann)).toEqual(['listed', plans]);
  }

  // What the owner has put away is put away for all, until a partner brings it back.
  person.mockReturnValue(humanId);
  await callMethod(services, 'chats.update', { id, settings: { parentId: plans } });
  await callMethod(services, 'chats.archive', { id });
  expect(await asAnn(() => callMethod(services, 'chats.update', { id, settings: { parentId: null } }))).toEqual([
    ['archived', undefined],
    ['archived', plans],
  ]);
  expect(await asAnn(() => callMethod(services, 'chats.unarchive', { id }))).toEqual([
    ['listed', undefined],
    ['listed', plans],
  ]);
  expect(services.chats.messages(id).at(-1)?.body).toBe('Unarchived by Ann');
});

test('what they muted and pinned before they joined with their PC goes on for them, and comes to nobody else', async () => {
  const { services, mara, ann, chat } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  const id = chat([mara]);
  services.chats.update(id, { pinned: true, settings: { notifications: 'mentions' } }, humanId);
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  keepOwnPast(services);
  const seen = async () => callMethod(services, 'chats.get', { id });
  expect(await seen()).toMatchObject({ pinned: true, settings: { notifications: 'mentions' } });
  vi.mocked(services.pcs.person).mockReturnValue(humanId);
  expect([(await seen()).pinned, (await seen()).settings.notifications]).toEqual([false, undefined]);
});

test('what somebody does at a partner’s PC bears the partner’s name', async () => {
  const { services, ann } = await testCompany();
  services.settings.update({ profile: { name: 'Dana' } });
  const names = () => [
    participantOf(services, { key: 'pc', name: 'PC', personId: callPerson('user:1') }).person,
    changeAuthor(services, { kind: 'owner', main: true, person: true }).name,
    changeAuthor(services, { kind: 'device', deviceId: 'phone' }).name,
  ];
  expect(names()).toEqual(['Dana', 'Dana', "Dana's phone"]);
  vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  expect(names()).toEqual(['Ann', 'Ann', "Dana's phone"]);
});

test('a partner reads what the owner and an agent say to each other, and neither writes nor answers there', async () => {
  const { services, say, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: ben });
  const ask = (todo: boolean) => {
    const block = { type: 'choice', question: 'Which colour?', options: ['Red', 'Blue'], todo };
    const line = say(conversationId, `\`\`\`ui\n${JSON.stringify(block)}\n\`\`\``, { authorId: ben });
    ingestBlockTodos(services, line);
    return line.id;
  };
  const asks = [ask(false), ask(true)];
  const answer = (messageId = '') =>
    callMethod(services, 'blocks.answer', { messageId, blockIndex: 0, answer: { choice: 'Red' } });

  const person = vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const chats = await callMethod(services, 'chats.list', { includeHidden: true });
  expect(chats.find(({ id }) => id === conversationId)).toMatchObject({ ofOthers: true, last: { authorId: ben } });
  await expect(callMethod(services, 'messages.send', { conversationId, body: 'Red' })).rejects.toThrow('two others');
  const planned = { conversationId, body: 'Red', spec: { at: services.clock.now() + hourMs } };
  await expect(callMethod(services, 'messages.schedule', planned)).rejects.toThrow('two others');
  for (const id of asks) await expect(answer(id)).rejects.toThrow('two others');

  // What they are asked themselves they answer, wherever the question stands.
  const [todo] = services.tasks.todos();
  await services.tasks.give(todo?.id ?? '', ann, humanId);
  await answer(asks[1]);
  person.mockReturnValue(humanId);
  await answer(asks[0]);
  expect(services.tasks.require(todo?.id ?? '').status).toBe('done');
});

test("once a partner is out, their chats stay for the owner to read among the team's", async () => {
  const { services, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  const person = vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: ben });
  await callMethod(services, 'messages.send', { conversationId, body: 'Call the bank' });
  person.mockReturnValue(humanId);
  services.people.revoke(ann);
  const chats = await callMethod(services, 'chats.list', { includeHidden: true });
  expect(chats.filter((chat) => chatKind(chat) === 'team').map(({ id }) => id)).toContain(conversationId);
  const lines = await callMethod(services, 'messages.list', { conversationId });
  expect(lines.map(({ body }) => body)).toContain('Call the bank');
});

test("what an agent's `ot` notes for the person is for the one who wants its work", async () => {
  const { services, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  const person = vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const todoFrom = async () => {
    const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: ben });
    await callMethod(services, 'messages.send', { conversationId, body: 'What do I still need?' });
    for (let n = 0; n < 30; n++) services.chats.send({ conversationId, authorId: ben, body: `Report ${n}` });
    const runId = services.runs.start({ agentId: ben, trigger: 'message', conversationId }).id;
    const { id } = await callMethod(
      services,
      'tasks.create',
      { title: 'Buy tea' },
      { kind: 'owner', agentId: ben, runId },
    );
    return assigneeOf(services.tasks.require(id));
  };
  expect(await todoFrom()).toBe(ann);
  person.mockReturnValue(humanId);
  expect(await todoFrom()).toBe(humanId);
});

test("at the owner's PC, an agent that works for a partner leaves the owner's hours alone, and says where theirs are set", async () => {
  const { services, ben, ann } = await testCompany();
  services.people.save({ id: ann, role: 'ceo' });
  const person = vi.spyOn(services.pcs, 'person').mockReturnValue(ann);
  const { id: conversationId } = await callMethod(services, 'chats.direct', { memberId: ben });
  await callMethod(services, 'messages.send', { conversationId, body: 'I start at ten' });
  person.mockReturnValue(humanId);
  const runId = services.runs.start({ agentId: ben, trigger: 'message', conversationId }).id;
  const set = (patch: object) => callMethod(services, 'settings.update', patch, { kind: 'owner', agentId: ben, runId });
  await expect(set({ day: { workStart: '10:00' } })).rejects.toThrow('Ann sets that at their own PC');
  await set({ routing: { costMode: 'best' } });
  expect(services.settings.get()).toMatchObject({ day: { workStart: '08:00' }, routing: { costMode: 'best' } });
});
