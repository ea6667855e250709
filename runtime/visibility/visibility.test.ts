import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { chatOrigin } from '../../common/origin.ts';
import type { Task } from '../../common/records/task.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { insertRows } from '../../tests/support/insert-rows.ts';
import { sampleTask } from '../../tests/support/sample-task.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { TasksRepo } from '../tasks/store/tasks-repo.ts';
import { colleagueReadsFrom } from './chat-access.ts';
import { colleagueMaySeeFile, fileForColleague } from './colleague-files.ts';
import { recordColleagueUpload } from './colleague-uploads.ts';
import { messageForColleague } from './lines-for-others.ts';
import { colleagueCanSeeTask } from './readable-tasks.ts';
import { taskForColleague } from './task-for-colleague.ts';

async function company() {
  const all = await testCompany();
  return { ...all, carl: addColleague(all.services, { name: 'Carl', role: 'ceo' }).id };
}

test('who reads a chat, and from when', async () => {
  const { services, mara, ann, carl, chat } = await company();
  const [joined, whole, left] = [
    chat([mara]),
    chat([mara], { settings: { history: 'full' } }),
    chat([mara], { people: [ann] }),
  ];
  const formerDirect = openDirectChat(services, 'human', ann);
  services.clock.advance(1000);
  const now = services.clock.now();
  for (const id of [joined, whole]) services.chats.setMembers(id, { add: [ann, carl] }, 'human');
  for (const id of [left, formerDirect]) services.chats.setMembers(id, { remove: [ann] }, ann);
  const amongPeople = chat([], { humans: false, people: [ann] });

  const windows = (personId: string) =>
    [joined, whole, left, formerDirect, amongPeople].map((id) => colleagueReadsFrom(services.db, personId, id));
  expect(windows(ann)).toEqual([now, 0, undefined, undefined, now]);
  expect(windows(carl)).toEqual([0, 0, 0, undefined, undefined]);
  services.people.revoke(carl);
  expect(windows(carl).filter((from) => from !== undefined)).toEqual([]);
});

test('who reads a task', async () => {
  const { services, mara, ann, carl, chat } = await company();
  const [open, closed] = [chat([mara]), openDirectChat(services, 'human', mara)];
  const joined = chat([mara], { humans: false, people: [carl] });
  const home = services.agents.spaces.save({ name: 'Home', kind: 'private' }).id;
  const butler = services.agents.create({ name: 'Butler', spaceId: home, createdBy: 'human' }).id;
  const cases: [id: string, Partial<Task>, readers: string[]][] = [
    ['held', { assigneeKind: 'human', assigneeId: ann }, [ann, carl]],
    ['made', { createdBy: ann }, [ann]],
    ['given', { assigneeId: mara, assignedBy: ann, origin: chatOrigin(closed) }, [ann]],
    ['roomed', { kind: 'quest' }, [ann]],
    ['step', { parentId: 'roomed' }, [ann]],
    ['owners', {}, []],
    ['agents', { assigneeId: mara }, [carl]],
    ['private', { assigneeId: mara, private: true, kind: 'quest' }, []],
    ['private step', { assigneeId: mara, parentId: 'private' }, []],
    ['of a private space', { assigneeId: butler }, []],
    ['owners from an open chat', { conversationId: open }, [carl]],
    ['from a closed chat', { assigneeId: mara, conversationId: closed }, []],
    ['before joining', { assigneeId: mara, origin: chatOrigin(joined) }, []],
    ['at joining', { assigneeId: mara, origin: chatOrigin(joined), createdAt: services.clock.now() }, [carl]],
  ];
  const repo = new TasksRepo(services.db);
  for (const [id, fields] of cases) repo.insert(sampleTask(id, fields));
  chat([mara], { id: 'roomed', people: [ann] });

  const readersOf = (id: string) =>
    [ann, carl].filter((personId) => colleagueCanSeeTask(services.db, personId, { id }));
  expect(cases.map(([id]) => [id, readersOf(id)])).toEqual(cases.map(([id, , readers]) => [id, readers]));
  expect(
    repo
      .list({ readableByColleague: ann })
      .map(({ id }) => id)
      .sort(),
  ).toEqual(['given', 'held', 'made', 'roomed']);
});

test('who opens a file, and under which name', async () => {
  const { services, mara, ann, carl, chat, say } = await company();
  const file = (digit: string) => ({ id: digit.repeat(64), name: 'stored', mime: 'video/mp4', size: 1, createdAt: 1 });
  const [early, late, preview, upload, face] = [file('a'), file('b'), file('c'), file('d'), file('e')];
  const attach = (chatId: string, fileId: string, name: string) =>
    say(chatId, '', { attachments: [{ fileId, name, mime: 'video/mp4', size: 1 }] });
  const id = chat([mara]);
  attach(id, early.id, 'early.mp4');
  attach(id, late.id, 'dismissal.mp4');
  services.clock.advance(1);
  services.chats.setMembers(id, { add: [ann] }, 'human');
  attach(id, late.id, 'late.mp4');
  insertRows(services.db, 'files', { id: late.id });
  insertRows(services.db, 'media', { file_id: late.id, preview_file_id: preview.id });
  recordColleagueUpload(services.db, ann, '', { ...upload, name: 'mine.mp4' });
  services.db.run('UPDATE agents SET avatar = ?', [JSON.stringify({ kind: 'image', value: face.id })]);

  const opens = (personId: string, options = {}) =>
    [early, late, preview, upload, face].map(({ id }) =>
      colleagueMaySeeFile(services.db, personId, id.toUpperCase(), options),
    );
  expect(opens(ann)).toEqual([false, true, true, true, true]);
  expect(opens(ann, { ownUploads: false })).toEqual([false, true, true, false, true]);
  expect(opens(carl)).toEqual([true, true, true, false, true]);
  expect([late, upload].map((it) => fileForColleague(services.db, ann, it).name)).toEqual(['late.mp4', 'mine.mp4']);
  services.chats.setMembers(id, { remove: [ann] }, ann);
  expect(opens(ann)).toEqual([false, false, false, true, true]);
});

test('a colleague opens what an agent shows in a line they read, and nothing by naming it in a line of their own', async () => {
  const { services, mara, ann, chat, say } = await company();
  const [shown, named, before, hidden] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64));
  const block = (fileId = '') => `Here:\n\`\`\`ui\n{"type":"media","kind":"image","fileId":"${fileId}"}\n\`\`\``;
  const [shared, closed] = [chat([mara]), chat([mara])];
  say(shared, block(before), { authorId: mara });
  services.clock.advance(1);
  services.chats.setMembers(shared, { add: [ann] }, humanId);
  say(closed, block(hidden), { authorId: mara });
  say(shared, block(named), { authorId: ann });
  say(shared, block(shown), { authorId: mara });
  expect([shown, named, before, hidden].map((id = '') => colleagueMaySeeFile(services.db, ann, id))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test("lines and tasks come in the colleague's naming, without secrets or the titles of closed chats", async () => {
  const { services, mara, ann, chat, say } = await company();
  const id = chat([mara], { humans: false, people: [ann] });
  services.chats.setMembers(id, { add: ['human'] }, ann);
  const hidden = { secrets: ['sec_1'], behind: ['person_2'], knownToANewerVersion: true };
  say(id, 'The key', { meta: hidden, mentions: [ann] });
  const summary = { in: ['Mara'], listened: [], stops: 0 };
  const call = { id: 'call_1', lines: [], voiceFailures: [], summary: { ...summary, costUsd: 2 } };
  say(id, 'Call', { kind: 'status', meta: { call } });
  services.chats.status(id, { type: 'unarchived', text: 'Unarchived: Mara mentioned you', details: { to: 'human' } });
  const [added, line, row, back] = services.chats.messages(id).map((it) => messageForColleague(services, ann, it));
  expect(row?.meta).toEqual({ call: { id: 'call_1', lines: [], summary } });
  expect(added).toMatchObject({ body: 'Added CEO', meta: { status: { details: { memberId: 'owner', by: 'human' } } } });
  expect([line?.authorId, line?.mentions, line?.meta]).toEqual(['owner', ['human'], {}]);

  expect([back?.body, back?.meta.status?.details]).toEqual(['Unarchived: Mara mentioned CEO', { to: 'owner' }]);

  const closed = chat([mara], { title: 'Dismissals' });
  const steps = [sampleTask('owners'), sampleTask('private', { private: true })];
  const fields = {
    assigneeKind: 'human',
    assigneeId: ann,
    conversationId: closed,
    origin: chatOrigin(closed, 'Dismissals'),
  } as const;
  const waitingOn = { on: 'who', who: 'human', why: '', since: 1 } as const;
  const shown = taskForColleague(services, ann, {
    ...sampleTask('t', fields),
    ledger: { movedAt: 1, partner: 'person_2', toldAtHome: 'local:gemma', behind: ['person_3'] },
    waitingOn,
    steps,
    conversationTitle: 'Dismissals',
  });
  expect(shown).toMatchObject({ createdBy: 'owner', waitingOn: { who: 'owner' }, steps: [{ assigneeId: 'owner' }] });
  expect(shown).not.toHaveProperty('assigneeId');
  expect(shown.ledger).toEqual({ movedAt: 1, undoable: 0 });
  expect(JSON.stringify(shown)).not.toContain('Dismissals');
});

test('whoever gets a task does not read what it was called before', async () => {
  const { services, ann } = await company();
  const { id } = services.tasks.create({ title: 'Find a reason to dismiss Ann', createdBy: humanId });
  services.tasks.update(id, { title: 'Look through the files' }, humanId);
  await services.tasks.give(id, ann, humanId);
  services.tasks.update(id, { title: 'Look through all files' }, humanId);
  const { ledger } = taskForColleague(services, ann, services.tasks.require(id));
  expect(ledger.changes).toMatchObject([{ before: { title: 'Look through the files' } }]);
  expect(JSON.stringify(ledger)).not.toContain('dismiss');
});

test('a new colleague works with every agent but the private ones, until somebody gives them those too', async () => {
  const { services, mara } = await testCompany();
  const { people, agents, db } = services;
  const [home, brand] = (['private', 'brand'] as const).map((kind) => agents.spaces.save({ name: kind, kind }).id);
  const [coach, writer] = [home, brand].map(
    (spaceId, at) => agents.create({ name: `Agent ${at}`, spaceId, createdBy: humanId }).id,
  );
  db.run('UPDATE agents SET space_id = NULL WHERE id = ?', [mara]);
  const { id, scope } = addColleague(services, { name: 'Pia' });
  const sees = async () => {
    const listed = (await callMethod(services, 'agents.list', {}, scope)).map((agent) => agent.id);
    return [mara, writer, coach].map((agentId) => listed.includes(agentId ?? ''));
  };
  expect(await sees()).toEqual([true, true, false]);
  await expect(callMethod(services, 'chats.direct', { memberId: coach ?? '' }, scope)).rejects.toThrow(
    'You may not work with this agent.',
  );
  people.save({ id, scopes: { spaces: 'all' } });
  expect(await sees()).toEqual([true, true, true]);
  people.save({ id, scopes: { spaces: [brand] } });
  expect(await sees()).toEqual([false, true, false]);
  // As versions stored it that asked nobody.
  db.run("UPDATE people SET scopes = json_remove(json_set(scopes, '$.spaces', 'all'), '$.private') WHERE id = ?", [id]);
  expect(await sees()).toEqual([true, true, false]);
});
