import { expect, test } from 'vitest';
import { declineFromReason } from '../../../../common/blocks/answers/decline.ts';
import { setFields } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { PersonScopes } from '../../../../common/records/person.ts';
import { mainThread } from '../../../../common/threads.ts';
import { callers, callMethod } from '../../../../tests/support/call-method.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { refusalOf, testWork } from '../../../../tests/support/test-work.ts';
import { createFaceTask } from '../../../org/agents/face-task.ts';
import { ingestBlockTodos } from '../../../org/chat-blocks/block-todos.ts';
import { openDirectChat } from '../../../org/chats/direct/open-direct-chat.ts';
import { addressedSeqs } from '../../../org/delivery/addressed-marks.ts';
import { journalFile } from '../../../org/delivery/brakes/journal-file.test-support.ts';
import { ensureTaskRoom } from '../../../org/task-rooms/task-room.ts';
import { SplitStore } from '../../../splits/split-store.ts';
import { repairNotesOf } from '../../../turns/repair-notes.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';

test('work that is given on leaves its old owner, and its end is told to every giver', async () => {
  const { services, tasks, add, done, lines, takeWakes, takeNotices, ben, ida, mara } = await testWork();
  const id = add('Offer', mara, { notes: 'Two pages. ' });
  await tasks.give(id, ben, mara, { note: 'By Friday', effort: 'high' });
  expect(takeWakes(mara)).toEqual([]);
  expect(services.kv.get('next_route_task', `${ben}:${id}`)).toMatchObject({ effort: 'high', reason: 'given by Mara' });
  expect(await tasks.give(id, ida, ben)).toMatchObject({
    notes: 'Two pages.\n\nFrom Mara: By Friday',
    assignedBy: ben,
    ledger: { givers: [humanId, mara, ben] },
  });
  expect(takeWakes(ida)).toMatchObject([{ reason: 'task', taskId: id, note: 'Ben gave me "Offer".' }]);

  done(id, ida, 'Sent');
  expect(lines(id)).toEqual(['Mara → Ben', 'Ben → Ida', 'Done: Offer']);
  expect(takeWakes(ben)).toMatchObject([
    { reason: 'child', note: `"Offer" (${id}), which I gave Ida, is done.\nResult: Sent` },
  ]);
  expect(takeWakes(mara)[0]?.note).toContain('which I gave Ben, is done – Ida had it at the end.');
  expect(takeNotices()).toMatchObject([{ kind: 'done', title: 'Done: Offer', body: 'Sent' }]);
});

test('an agent hears how the work ends that it gave somebody, whoever had asked for it and whatever becomes of them', async () => {
  const { services, tasks, done, takeWakes, ben } = await testWork();
  const pia = services.people.save({ name: 'Pia' }).id;
  const widget = { type: 'choice', question: 'How large?', options: ['A4', 'A5'] };
  const given = { createdBy: ben, assigneeKind: 'human', assigneeId: pia } as const;
  const work = tasks.create({ title: 'Measure', assignedBy: humanId, ...given }).id;
  const asks = [humanId, pia].map((assignedBy) => tasks.create({ title: 'Size', assignedBy, ...given, widget }).id);
  done(work, pia, '3 m');
  expect(takeWakes(ben).map(({ taskId }) => taskId)).toEqual([work]);
  services.people.revoke(pia);
  expect(new Set(takeWakes(ben).map(({ taskId }) => taskId))).toEqual(new Set(asks));
});

test('what somebody who leaves had to do is with the person who gave it, or the owner, and no agent takes it up', async () => {
  const { services, tasks, takeNotices, ben } = await testWork();
  const [pia = '', max = ''] = ['Pia', 'Max'].map((name) => services.people.save({ name }).id);
  const given = [humanId, max, ben, pia].map((createdBy) =>
    tasks.create({ title: `From ${createdBy}`, createdBy, assigneeKind: 'human', assigneeId: pia }),
  );
  takeNotices();
  services.people.revoke(pia);
  const now = given.map(({ id }) => tasks.require(id));
  expect(now.map(({ status, assigneeKind, assigneeId = humanId }) => [status, assigneeKind, assigneeId])).toEqual(
    [humanId, max, humanId, humanId].map((holder) => ['open', 'human', holder]),
  );
  expect(takeNotices().map(({ title }) => title)).toContain('Pia has left: From human');
});

test.each([
  ['a mail', 'app:post', undefined, true],
  ['a mail', 'app:post', 0, false],
  ['a mail', 'app:post', -1, true],
  ['a colleague', 'per_ann00000', undefined, false],
])(
  'what %s wants (%s), given on by the owner who read revision %s of it: stays theirs: %s',
  async (_, who, read, stays) => {
    const { services, tasks, add, mara, ben } = await testWork();
    const id = add('Send Tom the list', mara);
    const { rev } = tasks.mutate(id, ({ ledger }) => void setFields(ledger, { behind: [who] }));
    await callMethod(services, 'tasks.give', { id, to: ben, seenRev: read === undefined ? undefined : rev + read });
    expect(tasks.require(id).ledger.behind ?? []).toEqual(stays ? [who] : []);
  },
);

test('a task that agents only hand round waits for the person after the twelfth time', async () => {
  const { services, tasks, add, takeWakes, takeNotices, ben, ida } = await testWork();
  const id = add('Ball', ben);
  const passOn = async (times: number, works?: 'writes a new file' | 'rewrites it') => {
    for (let pass = 0; pass < times; pass++) {
      services.clock.advance(1);
      const by = String(tasks.require(id).assigneeId);
      const run = services.runs.start({ agentId: by, trigger: 'task', taskId: id });
      if (works === 'writes a new file') journalFile(services, run.id);
      if (works === 'rewrites it' && by === ben) journalFile(services, run.id, 'poem.md', `Version ${pass}`);
      takeWakes(by);
      await tasks.give(id, by === ben ? ida : ben, by);
    }
  };
  await passOn(24, 'writes a new file');
  await passOn(40, 'rewrites it');
  expect(tasks.require(id).status).toBe('open');
  await tasks.give(id, ben, humanId);
  await passOn(13);
  expect(tasks.require(id)).toMatchObject({
    status: 'waiting',
    assigneeId: ben,
    waitingOn: { on: 'who', who: humanId },
  });
  expect(takeNotices()).toMatchObject([{ kind: 'blocker', title: 'Ball' }]);
  expect([...takeWakes(ben), ...takeWakes(ida)]).toEqual([]);

  tasks.update(id, { status: 'open' }, humanId);
  await passOn(1);
  expect(tasks.require(id)).toMatchObject({ status: 'open', assigneeId: ida });
});

test.each(['in its own turn', 'in a part', 'woken by a line'])(
  'a task that goes from hand to hand goes on when one of them works %s',
  async (how) => {
    const { services, tasks, add, mara, ben, ida } = await testWork();
    const id = add('Film', ben);
    const parts = new SplitStore(services.db);
    for (let pass = 0; pass < 30; pass++) {
      const agentId = String(tasks.require(id).assigneeId);
      const giver = how === 'in its own turn' ? mara : agentId;
      const about = how === 'woken by a line' ? { conversationId: id } : { taskId: id };
      const run = services.runs.start({ agentId, trigger: 'task', ...about });
      const splitId = `part ${pass}`;
      if (how === 'in a part') {
        const group = { id: `group ${pass}`, agentId, parentRunId: run.id, thread: 'main', goal: 'Cut', parts: 1 };
        const part = { id: splitId, groupId: group.id, agentId, idx: 1, of: 1, title: 'Cut', brief: 'Cut' };
        parts.saveGroup({ ...group, ultra: false, status: 'running', createdAt: 1 });
        parts.saveSplit({
          ...part,
          context: 'fork',
          after: [],
          worktree: false,
          status: 'running',
          attempts: 1,
          createdAt: 1,
        });
      }
      const worker = how === 'in a part' ? services.runs.start({ agentId, trigger: 'split', splitId }) : run;
      journalFile(services, worker.id);
      await tasks.give(id, agentId === ben ? ida : ben, giver);
    }
    expect(tasks.require(id).status).toBe('open');
  },
);

test('a task changes its shape between agent and person, and a timer stays with the person', async () => {
  const { tasks, add, lines, takeNotices, ben } = await testWork();
  const id = add('Sign', ben, { notes: 'See **[the draft](a.pdf)**' });
  await tasks.give(id, 'Myself', ben);
  tasks.pause(id, humanId);
  expect(await tasks.give(id, 'human', ben)).toMatchObject({
    status: 'open',
    widget: { type: 'confirm', instructions: 'Sign' },
  });
  expect(takeNotices()).toMatchObject([{ kind: 'todo', title: 'Ben: Sign', body: 'See the draft' }]);

  tasks.update(id, { private: true }, humanId);
  const back = await tasks.give(id, ben, humanId);
  expect([back.widget, back.private]).toEqual([undefined, undefined]);
  expect(lines(id)).toEqual(['Paused:Sign', 'Ben → the person', 'the person → Ben']);

  const timer = add('Tea', undefined, { widget: { type: 'timer', duration: '5m' } });
  for (const to of [ben, 'team'])
    await expect(tasks.give(timer, to, humanId)).rejects.toThrow('A timer stays with the person.');
});

const secretForm = { type: 'form', fields: [{ name: 'key', label: 'Key', kind: 'secret' }] };

test.each<[string, Partial<PersonScopes> | 'revoked', 'ann' | 'ben' | 'human', 'ann' | 'ben' | 'human', string?]>([
  ['a colleague to an agent of their spaces', { spaces: 'all' }, 'ann', 'ben'],
  [
    'a colleague to an agent of other spaces',
    { spaces: ['other'] },
    'ann',
    'ben',
    'You do not give tasks to this agent.',
  ],
  ['a colleague without the scope', { spaces: 'all', assignAgents: false }, 'ann', 'ben', 'You do not give tasks'],
  ['a colleague without the scope to the owner', { assignAgents: false }, 'ann', 'human'],
  ['an agent to a colleague it works with', { spaces: 'all' }, 'ben', 'ann'],
  ['an agent to another colleague', { spaces: [] }, 'ben', 'ann', 'Ann does not work with me'],
  ['the owner to any colleague', {}, 'human', 'ann'],
  ['the owner to a colleague who left', 'revoked', 'human', 'ann', 'no longer in the organisation'],
])('giving: %s', async (_, scopes, giver, receiver, refusal) => {
  const { services, tasks, add, ann, ben } = await testWork();
  const person = services.people.repo.get(ann)!;
  services.people.repo.save(
    scopes === 'revoked' ? { ...person, status: scopes } : { ...person, scopes: { ...person.scopes, ...scopes } },
  );
  const [by, to] = [giver, receiver].map((name) => ({ ann, ben, human: humanId })[name]) as [string, string];
  for (const given of [tasks.give(add('Old'), to, by), tasks.createTo({ title: 'New', createdBy: by }, to)]) {
    if (refusal) await expect(given).rejects.toThrow(refusal);
    else expect((await given).assigneeId ?? humanId).toBe(to);
  }
});

test('a colleague hears of their work, but never gets a form that asks for a secret', async () => {
  const { tasks, add, heard, ann } = await testWork();
  const notices = heard('person.notice');
  await tasks.give(add('Call'), ann, humanId);
  expect(notices).toMatchObject([{ personId: ann, kind: 'todo', title: 'The person: Call' }]);
  const form = add('Key', undefined, { widget: secretForm });
  expect(await refusalOf(() => tasks.give(form, ann, humanId))).toMatchObject({
    code: 'forbidden',
    details: { personId: ann },
  });
});

async function permissionAsked() {
  const work = await testWork();
  const { services, tasks, ben } = work;
  services.settings.update({ security: { mode: 'secure' } });
  void services.security.gate({
    agentId: ben,
    runId: undefined,
    capability: 'commands',
    summary: 'ls',
    fingerprint: 'ls',
  });
  const max = services.people.save({ name: 'Max', role: 'ceo' }).id;
  return { ...work, request: tasks.todos().find(isRequest)!.id, max };
}

test('what asks for a permission is given on to nobody but who leads the company', async () => {
  const { tasks, ann, ben, request, max } = await permissionAsked();
  for (const to of [ann, ben, 'team'])
    expect(await refusalOf(() => tasks.give(request, to, humanId))).toMatchObject({ code: 'forbidden' });
  expect(tasks.require(request).assigneeId).toBeUndefined();
  await tasks.give(request, max, humanId);
  expect(tasks.require(request).assigneeId).toBe(max);
});

test.each([
  ['leads no more', 'people.save', { role: 'member' }],
  ['leaves', 'people.revoke', {}],
] as const)('whoever %s allows nothing more, and the owner is asked instead', async (_, method, change) => {
  const { services, tasks, request, max, takeNotices } = await permissionAsked();
  // As of work that is theirs: nobody had it before.
  tasks.emit(tasks.mutate(request, (todo) => void (todo.assigneeId = max)));
  takeNotices();
  await callMethod(services, method, { id: max, ...change }, callers.window, { extras: { network: {} } as never });
  const { status, assigneeId } = tasks.require(request);
  expect([status, assigneeId]).toEqual(['open', undefined]);
  expect(takeNotices()).toMatchObject([{ kind: 'todo', title: expect.stringMatching(/^Max: /) }]);
  expect(await refusalOf(() => tasks.undo(request, max))).toMatchObject({ code: 'not_found' });
  const answer = { choice: 'once' };
  expect(await refusalOf(() => tasks.answer({ taskId: request, answer, by: max }))).toMatchObject({
    code: 'forbidden',
  });
  expect(tasks.answer({ taskId: request, answer, by: humanId })).toMatchObject({ status: 'done' });
});

test('what a colleague declines is with its giver again, with the reason, and never bounces between those who declined', async () => {
  const { services, tasks, add, lines, takeWakes, takeNotices, ann, mara } = await testWork();
  const { id: bob } = services.people.save({ name: 'Bob' });
  const person = services.people.repo.get(ann)!;
  services.people.repo.save({ ...person, scopes: { ...person.scopes, spaces: 'all' } });
  const decline = (id: string, by: string, reason?: string) =>
    tasks.answer({ taskId: id, answer: declineFromReason(reason), by, decline: true });
  const plain = add('Door');
  await tasks.give(plain, ann, humanId);
  await tasks.give(plain, bob, ann);
  expect(takeNotices()).toMatchObject([{ kind: 'done', title: 'Ann gave on: Door', body: 'To Bob' }]);
  expect(decline(plain, bob, 'I have the flu')).toMatchObject({ status: 'open', assigneeId: ann });
  expect(decline(plain, ann)).toMatchObject({ status: 'open', assigneeKind: 'human', notes: '' });
  expect(lines(plain).slice(-2)).toEqual([
    "Bob → Ann · Bob can't do: Door – I have the flu",
    "Ann → the person · Ann can't do: Door",
  ]);
  expect(tasks.require(plain)).not.toHaveProperty('assigneeId');
  expect(takeNotices()).toMatchObject([{ kind: 'todo', title: "Ann can't do: Door" }]);
  expect(decline(plain, ann)).toMatchObject({ status: 'open', assigneeKind: 'human' });

  const maras = add('Fair', mara);
  await tasks.give(maras, ann, mara);
  takeWakes(mara);
  decline(maras, ann, 'No time');
  expect(tasks.require(maras)).toMatchObject({ status: 'open', assigneeId: mara });
  expect(takeWakes(mara)[0]).toMatchObject({
    note: expect.stringContaining('Ann can\'t do: "Fair"'),
    wokenBy: [{ id: ann }],
  });

  const confirm = { type: 'confirm', instructions: 'Sign here' };
  const asked = add('Sign', ann, { createdBy: mara, assigneeKind: 'human', widget: confirm });
  expect(decline(asked, ann, 'No pen')).toMatchObject({ status: 'dropped', result: { summary: 'Declined: No pen' } });
  expect(takeWakes(mara)).toHaveLength(1);
});

test("an archived agent's work goes to its manager, and without any waits for the person", async () => {
  const { services, tasks, add, lines, takeWakes, takeNotices, ben, ida, mara, theo } = await testWork();
  const id = add('Offer', ben);
  const portrait = createFaceTask(services, services.agents.require(ben), { again: 1 })!;
  services.agents.archive(ben);
  expect(tasks.require(id)).toMatchObject({ assigneeId: mara, ledger: { facts: ['Taken over from Ben (archived).'] } });
  expect(tasks.require(portrait)).toMatchObject({ status: 'dropped', assigneeId: ben });
  expect(lines(id)).toEqual(['Tamsel → Mara']);
  expect(takeWakes(ben)).toEqual([]);
  expect(takeWakes(mara)).toMatchObject([{ note: expect.stringContaining(`memory.browse (agents/${ben})`) }]);

  services.agents.archive(ida);
  const alone = add('Taxes', theo);
  services.agents.archive(theo);
  expect(tasks.require(alone)).toMatchObject({ rev: 1, waitingOn: { who: humanId, why: 'Owner archived: Theo' } });
  expect(takeNotices()).toMatchObject([{ kind: 'blocker', title: 'Taxes' }]);
});

type Work = Awaited<ReturnType<typeof testWork>>;

test('what was written to the owner of a task and waits is not lost when the task changes hands', async () => {
  const { services, tasks, add, say, takeWakes, ben, ida, mara } = await testWork();
  const id = add('Offer', ben);
  const direct = openDirectChat(services, humanId, ben)!;
  tasks.update(id, { status: 'waiting', waitingOn: { on: 'who', who: humanId, why: 'Which colour?' } }, ben);
  say(ensureTaskRoom(services, id, ben).id, 'In blue, please.');
  say(direct, 'And order paper.');
  const lines = (agentId: string) =>
    takeWakes(agentId).flatMap(({ reason, conversationId, taskId }) =>
      reason === 'message' ? [[conversationId, taskId]] : [],
    );
  await tasks.give(id, ida, humanId);
  expect([lines(ben), lines(ida)]).toEqual([[[direct, undefined]], [[id, id]]]);
  expect([...addressedSeqs(services, ida, id)]).toHaveLength(1);

  say(id, 'By Friday.');
  services.agents.archive(ida);
  expect([lines(ida), lines(mara)]).toEqual([[], [[id, id]]]);
});

test.each<[string, (work: Work, id: string) => unknown]>([
  ['given on', ({ tasks, ida }, id) => tasks.give(id, ida, humanId)],
  ['left by an agent that is archived', ({ services, ben }) => services.agents.archive(ben)],
])(
  'the answer to a question about work that was %s since reaches who has it now, and so does its end',
  async (_, leave) => {
    const work = await testWork();
    const { services, tasks, add, say, takeWakes, ben } = work;
    const id = add('Offer', ben);
    const { id: runId } = services.runs.start({ agentId: ben, trigger: 'task', taskId: id });
    const question = '```ui\n{"type":"confirm","title":"Is it blue?","todo":true}\n```';
    const room = ensureTaskRoom(services, id, ben).id;
    ingestBlockTodos(services, say(room, question, { authorId: ben, runId, taskId: id, deliver: false }));
    const ask = tasks.todos().find(({ parentId }) => parentId === id);
    await leave(work, id);
    const holder = tasks.require(id).assigneeId!;
    takeWakes(holder);

    tasks.answer({ taskId: ask!.id, answer: { done: true }, by: humanId });
    expect([holder === ben, takeWakes(holder)]).toMatchObject([false, [{ conversationId: room, taskId: id }]]);
    services.chats.markRead(room, holder, 99);
    tasks.undo(ask!.id, humanId);
    expect(takeWakes(holder)).toMatchObject([
      { note: expect.stringContaining('took back the answer to the question') },
    ]);
  },
);

test.each([true, false])(
  'an answer that is deleted counts no more for who reads it elsewhere, told: %s',
  async (isTold) => {
    const { services, tasks, add, say, takeWakes, ben, ida } = await testWork();
    const id = add('Offer', ben);
    const { id: runId } = services.runs.start({ agentId: ben, trigger: 'task', taskId: id });
    const question = '```ui\n{"type":"confirm","title":"Is it blue?","todo":true}\n```';
    const chat = openDirectChat(services, humanId, ben);
    ingestBlockTodos(services, say(chat, question, { authorId: ben, runId, taskId: id, deliver: false }));
    const ask = tasks.todos().find(({ parentId }) => parentId === id);
    await tasks.give(id, ida, humanId);
    takeWakes(ida);
    tasks.answer({ taskId: ask!.id, answer: { done: true }, by: humanId });
    if (isTold) expect(takeWakes(ida)).toMatchObject([{ note: expect.stringContaining('Reply to') }]);
    services.chats.removeMessage(tasks.require(ask!.id).result?.said ?? '', humanId);
    expect(tasks.require(ask!.id).status).toBe('open');
    const back = { note: expect.stringContaining('took back the answer to the question') };
    expect(takeWakes(ida)).toMatchObject(isTold ? [back] : []);
  },
);

test('an agent that was archived knows what a person had answered about its task', async () => {
  const { services, add, ben } = await testWork();
  const about = { agentId: ben, taskId: add('Offer', ben), wokenBy: ownersWords } as const;
  services.wakes.wake({ ...about, reason: 'answer', note: 'The person said yes.' });
  services.agents.archive(ben);
  services.agents.restore(ben);
  expect(repairNotesOf(services, ben, mainThread)).toEqual(['The person said yes.']);
});

test('an agent that has a task again takes up what was written to it there before', async () => {
  const { services, tasks, add, say, takeWakes, ben, ida } = await testWork();
  const id = add('Offer', ben);
  say(ensureTaskRoom(services, id, ben).id, 'In blue, please.');
  for (const agent of [ida, ben]) {
    await tasks.give(id, agent, humanId);
    const comments = takeWakes(agent).filter(({ conversationId }) => conversationId === id);
    expect(comments).toContainEqual(expect.objectContaining({ reason: 'message' }));
  }
});

test.each(['ben', 'ida'] as const)(
  'a comment on the task of an archived agent waits for whoever has it next: %s',
  async (next) => {
    const { services, tasks, add, say, takeWakes, ...agents } = await testWork();
    const id = add('Offer', agents.ben);
    for (const name of ['ida', 'theo', 'mara'] as const) services.agents.archive(agents[name]);
    services.agents.create({ name: 'Uwe', mode: 'general', createdBy: humanId });
    services.agents.archive(agents.ben);
    say(ensureTaskRoom(services, id, humanId).id, 'In blue, please.');
    services.agents.restore(agents[next]);
    if (next === 'ida') await tasks.give(id, agents.ida, humanId);
    const comments = takeWakes(agents[next]).filter(({ reason }) => reason === 'message');
    expect(comments).toMatchObject([{ conversationId: id, taskId: id }]);
  },
);

test.each<[string, 'ben' | 'ida', (work: Work, id: string) => unknown, (work: Work, id: string) => unknown]>([
  ['resumed', 'ben', ({ tasks }, id) => tasks.pause(id, humanId), ({ tasks }, id) => tasks.resume(id, humanId)],
  [
    'given on',
    'ida',
    ({ tasks }, id) => tasks.pause(id, humanId),
    ({ tasks, ida }, id) => tasks.give(id, ida, humanId),
  ],
  [
    'placed',
    'ida',
    ({ tasks }, id) => tasks.give(id, 'team', humanId),
    ({ tasks, ida }, id) => tasks.give(id, ida, humanId),
  ],
  [
    'placed again',
    'ben',
    ({ tasks }, id) => tasks.give(id, 'team', humanId),
    ({ tasks, ben }, id) => tasks.give(id, ben, humanId),
  ],
])(
  'an unread comment wakes nobody while its task rests, and its owner once that is %s',
  async (_, reader, rest, takeUp) => {
    const work = await testWork({ ownership: { place: async () => {} } });
    const { services, add, say, takeWakes, ben, ida } = work;
    const id = add('Offer', ben);
    say(ensureTaskRoom(services, id, ben).id, 'In blue, please.');
    const woken = () => [ben, ida].filter((agentId) => takeWakes(agentId).some(({ reason }) => reason === 'message'));
    await rest(work, id);
    expect(woken()).toEqual([]);
    await takeUp(work, id);
    expect(woken()).toEqual([work[reader]]);
  },
);

test('an agent that is restored gets its work back as it was, but for what was given on since', async () => {
  const { services, tasks, add, takeWakes, ben, ida, mara, theo } = await testWork();
  const wait = { on: 'outside', why: 'The printer calls' } as const;
  const [open, paused, waiting, givenOn] = ['Offer', 'Film', 'Flyer', 'Taxes'].map((title) => add(title, ben)) as [
    string,
    string,
    string,
    string,
  ];
  tasks.pause(paused, humanId);
  tasks.update(waiting, { status: 'waiting', waitingOn: wait }, humanId);
  const stateOf = (id: string) => {
    const { assigneeId, status, waitingOn, ledger } = tasks.require(id);
    return { assigneeId, status, on: waitingOn?.on, left: ledger.left };
  };
  const before = [open, paused, waiting].map(stateOf);
  services.agents.archive(ben);
  expect(stateOf(paused)).toMatchObject({ assigneeId: mara, status: 'waiting', on: 'paused' });
  services.agents.archive(mara);
  await tasks.give(givenOn, ida, humanId);
  // A PC of an older version leaves the note of who had it.
  const { left } = tasks.require(open).ledger;
  tasks.mutate(givenOn, ({ ledger }) => setFields(ledger, { left }));
  for (const agentId of [ben, ida, mara, theo]) takeWakes(agentId);

  // Whoever took it over has gone as well, and comes back later.
  services.agents.restore(ben);
  services.agents.restore(mara);
  expect([open, paused, waiting].map(stateOf)).toEqual(before);
  expect(tasks.require(givenOn).assigneeId).toBe(ida);
  expect(takeWakes(ben).map(({ taskId }) => taskId)).not.toContain(paused);

  // With nobody to take it over, it waited for the person meanwhile.
  for (const agentId of [ida, mara, theo]) services.agents.archive(agentId);
  const hire = services.agents.create({ name: 'Uwe', mode: 'general', createdBy: humanId });
  expect(hire.managerId).toBeUndefined();
  services.agents.archive(ben);
  expect(stateOf(paused)).toMatchObject({ assigneeId: ben, on: 'who' });
  services.agents.restore(ben);
  expect([open, paused, waiting].map(stateOf)).toEqual(before);
});

test("no commit holds an agent's task without the wake that tells of it", async () => {
  const { services, mara, ben } = await testCompany();
  const owed: boolean[] = [];
  services.bus.on('task.upserted', ({ id, assigneeId = '' }) => {
    owed.push(services.wakes.list(assigneeId).some(({ taskId }) => taskId === id));
  });
  const { id } = await services.tasks.createTo({ title: 'Pack', createdBy: humanId }, mara);
  await services.tasks.give(id, ben, humanId);
  expect(new Set(owed)).toEqual(new Set([true]));
});
