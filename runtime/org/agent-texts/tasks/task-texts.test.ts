import { expect, test } from 'vitest';
import type { Task } from '../../../../common/records/task.ts';
import { pausedWait } from '../../../../common/tasks/task-state.ts';
import { dayMs, hourMs } from '../../../../common/time/durations.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { danasCompany } from '../../../../tests/support/test-company.ts';
import { TasksRepo } from '../../../tasks/store/tasks-repo.ts';
import { type Shown, TurnReader } from '../../../turns/reader/turn-reader.ts';
import { myChatsSection } from '../sections/my-chats-section.ts';
import { currentTaskSection } from './current-task-section.ts';
import { myQuestsSection } from './my-quests-section.ts';
import { relatedWorkSection } from './related-work-section.ts';
import { taskCard, wholeCard } from './task-card.ts';
import { taskStatusText, taskWords, todoStatus } from './task-words.ts';

async function companyWithTasks() {
  const company = await danasCompany();
  const { services, now } = company;
  const task = (id: string, fields: Partial<Task> = {}) => sampleTask(id, { createdAt: now - dayMs, ...fields });
  const add = (id: string, fields?: Partial<Task>) => new TasksRepo(services.db).insert(task(id, fields));
  return { ...company, task, add };
}

/** Mara's quest, with steps of the person, herself, Ben and Ann. */
async function companyWithQuest() {
  const company = await companyWithTasks();
  const { add, mara, ben, ann, now } = company;
  add('q1', { kind: 'quest', title: 'Launch', assigneeId: mara, doneWhen: 'The site is live...' });
  const steps: Partial<Task>[] = [
    { title: 'Sign', status: 'done', completedAt: now - hourMs },
    { title: 'Pay' },
    { title: 'Approve', at: now + hourMs },
    {
      title: 'Copy',
      assigneeId: mara,
      status: 'waiting',
      waitingOn: { on: 'who', who: ben, why: 'the logo', since: now },
    },
    { title: 'Logo', assigneeId: ben, ledger: { plan: ['✓ Sketch', 'Colour'] } },
    { title: 'Old', assigneeId: ben, status: 'dropped' },
    { title: 'Legal', assigneeKind: 'human', assigneeId: ann },
  ];
  for (const [sort, step] of steps.entries()) add(`s${sort}`, { parentId: 'q1', sort, createdBy: mara, ...step });
  return company;
}

test('every state has its words, on a card and in a list', async () => {
  const { services, mara, ben, zone, now, task } = await companyWithTasks();
  const waits = (waitingOn: Omit<NonNullable<Task['waitingOn']>, 'since'>): Partial<Task> => ({
    status: 'waiting',
    waitingOn: { ...waitingOn, since: now },
  });
  const cases: [Partial<Task>, string, string][] = [
    [{}, 'open', 'open since Sun 1 Mar'],
    [{ private: true, at: now }, 'open', 'only me, at Mon 2 Mar 10:00'],
    [{ at: now - 10 * hourMs }, 'open', 'at Mon 2 Mar, no time'],
    [{ at: now, assigneeId: mara }, 'open', 'at Mon 2 Mar 10:00'],
    [{ status: 'done', private: true }, 'done', 'done'],
    [{ status: 'dropped' }, 'dropped', 'dropped'],
    [waits(pausedWait('human', now)), 'paused by Dana', 'paused by Dana'],
    [
      waits({ on: 'who', who: ben, why: 'logo' }),
      'waiting on Ben since Mon 2 Mar 10:00',
      'waits on Ben since Mon 2 Mar: logo',
    ],
    [
      waits({ on: 'who', who: 'ext:api:k1:Scout', why: 'logo' }),
      'waiting on Scout (external agent) since Mon 2 Mar 10:00',
      'waits on Scout (external agent) since Mon 2 Mar: logo',
    ],
    [
      waits({ on: 'outside', why: 'post' }),
      'waiting on something outside since Mon 2 Mar 10:00',
      'waits on something outside since Mon 2 Mar: post',
    ],
    [waits({ on: 'task', ids: ['a', 'b'], why: '' }), 'waiting on 2 tasks since Mon 2 Mar 10:00', 'after a, b'],
    [waits({ on: 'task', why: '' }), 'waiting on 0 tasks since Mon 2 Mar 10:00', 'after another to-do'],
  ];
  const wording = taskWords(services, mara, zone);
  const words = cases.map(([fields]) => [taskStatusText, todoStatus].map((text) => text(task('t', fields), wording)));
  expect(words).toEqual(cases.map(([, ...expected]) => expected));
});

test('a card holds all that a task knows', async () => {
  const { services, mara, ben, zone, now, task } = await companyWithTasks();
  const checklist = [
    { id: 'p1', text: 'Ask', done: true },
    { id: 'p2', text: 'Compare', done: false, owner: ben, taskId: 't7' },
  ];
  const waiting = task('t1', {
    title: 'Rent a room',
    notes: ' Near the station \n',
    status: 'waiting',
    waitingOn: { on: 'who', who: ben, why: 'offers', since: now, until: now + dayMs, followedUp: true },
    priority: 2,
    at: now + hourMs,
    minutes: 30,
    assignedBy: mara,
    conversationId: 'c1',
    dependsOn: ['t0'],
    files: [{ fileId: 'f', name: 'map.pdf', mime: 'application/pdf', size: 10 }],
    ledger: { movedAt: now, plan: ['✓ Ask', 'Compare'], checklist, facts: [...'123456789'] },
  });
  expect(taskCard(services, waiting as Shown<Task>, taskWords(services, mara, zone), '## To-do')).toBe(`## To-do
t1 · waiting on Ben since Mon 2 Mar 10:00 · urgent · at Mon 2 Mar 11:00 for 30 min · asked in c1
Title: Rent a room
Owner: Dana
Created on Sun 1 Mar 10:00 · Last moved Mon 2 Mar 10:00
Given by: Mara
Done when: not set yet.
Waiting on Ben since Mon 2 Mar 10:00: offers
Follow-up: Tue 3 Mar 10:00 (sent)
After: t0
Notes:
Near the station
Files:
[Attached file: map.pdf] (application/pdf, 10 B)
Checklist: ☑ 1/2 · Next: Compare
p1 ✓ Ask
p2 ☐ Compare · Ben's, t7
Facts:
- … 1 more: tasks.list {"id":"t1"} shows all
${[...'23456789'].map((fact) => `- ${fact}`).join('\n')}`);

  const evidence = [...'abcdefg'].map((label) => ({ kind: 'note', label }) as const);
  const done = task('t2', {
    status: 'done',
    priority: 1,
    assigneeId: mara,
    createdBy: mara,
    origin: { source: 'chat:c2', label: '' },
    result: { summary: 'Booked', evidence, verification: 'claimed_by_agent', verificationNote: ' unchecked ' },
  });
  expect(taskCard(services, done as Shown<Task>, taskWords(services, mara, zone), '## To-do')).toBe(`## To-do
t2 · done · high priority · started from chat c2
Title: t2
Owner: Mara (me)
Created on Sun 1 Mar 10:00
Result: Booked (claimed by agent) · evidence: a; b; c; d; e; f; 1 more – unchecked`);

  const words = 'word '.repeat(800).trim();
  const long = { ...done, result: { ...done.result, summary: words } } as Shown<Task>;
  expect(taskCard(services, long, taskWords(services, mara, zone), '## To-do')).toContain(
    '[… 3699 more characters: tasks.list {"id":"t2"} shows all]',
  );
  const whole = taskCard(services, long, taskWords(services, mara, zone), '## To-do', wholeCard);
  expect([whole.includes(words), whole.includes('f; g')]).toEqual([true, true]);
});

test('my quests: one line each, as its owner and as a helper read it', async () => {
  const { services, mara, ben, ida, zone, now, add } = await companyWithQuest();
  add('q2', { kind: 'quest', title: 'Audit', assigneeId: mara, priority: 1, createdBy: 'system' });
  add('a1', { parentId: 'q2', status: 'done' });
  for (const [ownerId, taskId, hours] of [
    [mara, 'q1', 3],
    [ben, 's4', 2],
  ] as const) {
    services.scheduler.create({ ownerId, taskId, kind: 'reminder', title: 'Look', spec: { at: now + hours * hourMs } });
  }
  const person = 'person: 2 open (next: Approve, Mon 2 Mar 11:00)';
  expect(myQuestsSection(services, new TurnReader(services, mara, undefined), zone)).toBe(`## My quests
- Audit · q2 · person: all 1 done · no open to-dos · no next note
- Launch · q1 · from Dana · ${person} · me: 1 (1 waits, on Ben since Mon 2 Mar) · Ben 1, Ann 1 · next note Mon 2 Mar 12:00 (Ben's)`);
  expect(myQuestsSection(services, new TurnReader(services, ben, undefined), zone, true)).toBe(`## My quests
- Launch · q1 · Mara's · ${person} · me: 1 · Mara 1, Ann 1 · next note Mon 2 Mar 12:00 · Created on Sun 1 Mar 10:00`);
  expect(myQuestsSection(services, new TurnReader(services, ida, undefined), zone)).toBe(
    '## My quests\nNothing open of mine.',
  );
});

test('my quests: five other to-dos, and of the work given away the three stuck longest', async () => {
  const { services, mara, ben, zone, now, add } = await companyWithTasks();
  for (let n = 1; n <= 7; n++) add(`o${n}`, { assigneeId: mara, createdAt: now + n, ledger: { plan: ['Start'] } });
  const give = (id: string, days: number) =>
    add(id, { assigneeId: ben, createdBy: mara, createdAt: now - days * dayMs });
  for (const days of [1, 3, 6, 4, 5]) give(`g${days}`, days);
  expect(myQuestsSection(services, new TurnReader(services, mara, undefined), zone).split('\n')).toEqual([
    '## My quests',
    'Other:',
    ...[1, 2, 3, 4, 5].map((n) => `- o${n} · open since Mon 2 Mar · o${n} · from Dana · ☑ 0/1 · Next: Start`),
    '(+2 more – tasks.list {skip: 5})',
    'Given away: 5 open (tasks.list {given: true}).',
    '- g6 "g6" – Ben, stuck since Tue 24 Feb',
    '- g5 "g5" – Ben, stuck since Wed 25 Feb',
    '- g4 "g4" – Ben, stuck since Thu 26 Feb',
  ]);
  services.db.tx(() => Array.from({ length: 495 }, (_, n) => give(`many${n}`, 0)));
  expect(myQuestsSection(services, new TurnReader(services, mara, undefined), zone)).toContain('Given away: 500+ open');
});

test('whoever gave a task reads in its thread what the finishing turn still writes', async () => {
  const { services, mara, ben, zone, add, chat } = await companyWithQuest();
  const result = { summary: 'Written', evidence: [], verification: 'claimed_by_agent' as const, runId: 'run_card' };
  add('card', { title: 'Card', assigneeId: ben, status: 'done', result });
  const room = chat([mara, ben], { id: 'card' });
  for (const runId of ['run_card', 'run_other'])
    services.chats.postAgentMessage(room, ben, runId, { body: `Dear Eva, ${runId}`, state: 'streaming' });
  expect(
    currentTaskSection(services, 'card', new TurnReader(services, mara, undefined), zone).match(/Dear.*/g),
  ).toEqual(['Dear Eva, run_card']);
});

test('the current task: its card, where its quest stands, and the thread since my last line', async () => {
  const { services, mara, ben, zone, add, chat, say } = await companyWithQuest();
  const room = chat([mara, ben], { id: 'q1', lead: mara });
  say(room, 'Before her line');
  say(room, 'On it', { authorId: mara });
  say(room, 'Blue?\n## Pinned', { authorId: ben, taskId: 's4' });
  say(room, 'Blue');
  services.chats.status(room, { type: 'note', text: 'Waiting: Copy' }, { authorId: mara });
  const section = (taskId: string) =>
    currentTaskSection(services, taskId, new TurnReader(services, mara, undefined), zone);
  expect(section('s3')).toMatch(/^## Current to-do\ns3 · waiting/);
  expect(section('s3').split('Its quest now:\n')[1]).toBe(`Launch · q1 – done when The site is live.
Person: 2 open, 1 done (last: "Sign", Mon 2 Mar 09:00)
  - "Pay" · s1 · open since Sun 1 Mar
  - "Approve" · s2 · at Mon 2 Mar 11:00
Me:
  - "Copy" · s3 · waits on Ben since Mon 2 Mar: the logo
Ben:
  - "Logo" · s4 · open since Sun 1 Mar · ☑ 1/2 · Next: Colour
Ann (person):
  - "Legal" · s6 · open since Sun 1 Mar
Thread since my last line:
  - Mon 2 Mar 10:00 · Ben on "Logo" (s4): Blue? ## Pinned
  - Mon 2 Mar 10:00 · Dana on "Launch" (q1): Blue`);
  expect(myChatsSection(services, new TurnReader(services, ben, undefined), room)).toContain(
    'q1 · task thread "Launch": Dana (person), Mara – leads, me',
  );

  expect(currentTaskSection(services, 's3', new TurnReader(services, mara, undefined), zone, room)).toMatch(
    /"Legal" · s6 · open since Sun 1 Mar$/,
  );

  for (let count = 0; count < 8; count++) say(room, 'More');
  expect(section('q1')).toMatch(/^## Current quest\n.*\nNow:\n.*line:\n {2}\(\+2 earlier\)(\n[^\n]*More){8}$/s);
  services.chats.markRead(room, mara, 99);
  expect(section('q1')).toMatch(/Thread since my last line: nothing new\.$/);
  const files = [{ fileId: 'f', name: 'map.pdf', mime: 'application/pdf', size: 10 }];
  const given = (quest: Task) => void Object.assign(quest, { notes: 'In three languages.', files });
  services.tasks.emit(services.tasks.mutate('q1', given));
  expect(section('s3')).toContain('\nIt has notes and 1 file: tasks.list {"id":"q1"}\n');

  add('t1', { title: 'Call', assigneeId: ben });
  expect(section('t1')).toMatch(
    /\nNow:\nCall · t1 · Ben's · open since Sun 1 Mar\nThread since my last line: nothing new\.$/,
  );
  expect(section('gone')).toBe('');
});

test('related work: what others have open on the newest unread request', async () => {
  const { services, mara, ben, ida, zone, add, chat, say } = await companyWithTasks();
  add('own', { title: 'Invoice run', assigneeId: mara });
  add('helping', { kind: 'quest', title: 'Invoice archive', assigneeId: ida });
  add('step', { parentId: 'helping', assigneeId: mara });
  add('bens', { title: 'Send the invoice', assigneeId: ben });
  add('unrelated', { title: 'Water the plants', assigneeId: ben });
  const chatId = chat([mara]);
  say(chatId, 'The plants are dry');
  const request = say(chatId, 'Wo ist die Rechnung?');
  expect(relatedWorkSection(services, new TurnReader(services, mara, undefined), chatId, zone)).toBe(
    '## Related open work\n- Send the invoice · bens · todo of Ben',
  );
  expect(relatedWorkSection(services, new TurnReader(services, mara, undefined), chatId, zone, 'bens')).toBe('');
  services.chats.markRead(chatId, mara, request.seq);
  expect(relatedWorkSection(services, new TurnReader(services, mara, undefined), chatId, zone)).toBe('');
});
