import { expect, test } from 'vitest';
import { securityOrigin } from '../../../../common/records/is-request.ts';
import type { WaitingOn } from '../../../../common/records/task.ts';
import { buildCards } from '../../../../common/tasks/cards/build-cards.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { OrderedGroups } from './ordered-groups.ts';
import type { BoardFacts } from './place-task.ts';
import { placeOnBoard } from './place-task.ts';

const now = new Date(2026, 2, 4, 12).getTime();
const today = { from: now - 12 * hourMs, to: now + 12 * hourMs };

type Fields = Partial<TaskRecord>;
const mine: Fields = { assigneeKind: 'human', assigneeId: undefined, createdBy: 'human' };
const given: Fields = { createdBy: 'human' };
const quest: Fields = { kind: 'quest' };
const part: Fields = { parentId: 'a' };
const ask: Fields = { ...mine, createdBy: 'vera', widget: { type: 'confirm' } };
const done: Fields = { status: 'done', completedAt: now - hourMs };
const waits = (on: Partial<WaitingOn> = {}): Fields => ({
  status: 'waiting',
  waitingOn: { on: 'outside', why: 'The bank', since: now, ...on },
});
const onMe = waits({ on: 'who', who: 'human' });

/** The tasks are "a", "b" and "c"; unless a case says otherwise, Vera made and holds them. "-" stands nowhere. */
const cases: [string, Fields[], string][] = [
  ['my to-do', [mine], 'now'],
  [
    'my to-do for tonight, and for tomorrow',
    [
      { ...mine, at: now + hourMs },
      { ...mine, at: today.to },
    ],
    'now later',
  ],
  ['my late to-do', [{ ...mine, at: now - 1 }], 'needs'],
  [
    'a reminder before and after it is due',
    [1, -1].map((ms) => ({ ...ask, widget: { type: 'timer' }, at: now + ms })),
    'now needs',
  ],
  ['an ask that nothing waits on covers its task', [{}, { ...ask, ...part }], '- needs'],
  ['an ask and the task that waits on it', [onMe, { ...ask, ...part }], 'card card'],
  ['work that I gave and that waits on me', [{ ...given, ...onMe }], 'card'],
  ['a part on a card covers its quest', [quest, { ...part, ...onMe }, part], '- card -'],
  [
    'work that I gave: open, done today, done before',
    [given, { ...given, ...done }, { ...given, ...done, completedAt: 1 }],
    'asked asked -',
  ],
  ['a result from the night that I have not seen', [{ ...given, ...done, completedAt: 1, title: 'Unseen' }], 'asked'],
  [
    'what I gave inside what I gave',
    [
      { ...given, ...quest },
      { ...given, ...part },
    ],
    'asked -',
  ],
  ['what I gave inside an agent’s quest', [quest, { ...given, ...part }], 'working asked'],
  ['my answer to a request for permission', [{ ...ask, ...done, origin: securityOrigin }], '-'],
  ['what I handed on', [{ assignedBy: 'human' }], 'asked'],
  ['what I gave to an agent that was archived', [{ assignedBy: 'system', ledger: { givers: ['human'] } }], 'asked'],
  [
    'an agent’s work: open, waiting, waiting but running',
    [{}, waits(), { ...waits(), running: true }],
    'working waiting working',
  ],
  [
    'my quest whose parts all wait',
    [
      { ...mine, ...quest },
      { ...part, ...waits() },
      { ...part, ...waits() },
    ],
    'waiting - -',
  ],
  ['my quest with one part at work', [{ ...mine, ...quest }, { ...part, ...waits() }, part], 'working - -'],
  [
    'my quest with only my parts',
    [
      { ...mine, ...quest },
      { ...mine, ...part },
    ],
    '- now',
  ],
  [
    'a quest that I was given, with nothing open in it',
    [
      { ...ask, ...quest },
      { ...part, ...done },
    ],
    'now -',
  ],
  ['my to-do with a part at work', [mine, part], 'working -'],
  ['my late to-do with a part at work', [{ ...mine, at: now - 1 }, part], 'needs -'],
  ['a part whose parent the page lacks', [{ parentId: 'unknown' }], 'working'],
  [
    'done today: a quest, its part, my part',
    [
      { ...quest, ...done },
      { ...part, ...done },
      { ...mine, ...part, ...done },
    ],
    'done - done',
  ],
  [
    'of a company that goes on without the person: their ask and late to-do, an agent’s work, a result',
    [
      { ...ask, ofCompany: true },
      { ...mine, ofCompany: true, at: now - 1 },
      { ...given, ...done, ofCompany: true },
    ],
    'ended ended -',
  ],
  [
    'dropped, or done yesterday',
    [
      { ...done, status: 'dropped' },
      { ...mine, ...done, completedAt: today.from - 1 },
    ],
    '- -',
  ],
];

test.each(cases)('each task stands in one place: %s', (_, fields, expected) => {
  const tasks = fields.map(
    (own, index): TaskRecord => ({
      id: 'abc'.charAt(index),
      kind: 'todo',
      title: 'Task',
      notes: '',
      status: 'open',
      assigneeKind: 'agent',
      assigneeId: 'vera',
      createdBy: 'vera',
      priority: 0,
      sort: 0,
      rev: 1,
      ledger: {},
      createdAt: 1,
      updatedAt: 1,
      conversationTitle: '',
      running: false,
      ...own,
    }),
  );
  const onCards = buildCards(tasks, now).flatMap(({ taskIds }) => taskIds);
  const facts: BoardFacts = {
    task: (id) => tasks.find((task) => task.id === id),
    partsOf: (id) => tasks.filter(({ parentId }) => parentId === id),
    isOnCard: (id) => onCards.includes(id),
    takesPart: ({ ofCompany }) => !ofCompany,
    isRunning: ({ running }) => running,
    hasNews: (id) => tasks.some((task) => task.id === id && task.title === 'Unseen'),
    otherOnly: () => false,
    now: () => now,
    today: () => today,
  };
  const places = tasks.map((task) =>
    presentTexts([onCards.includes(task.id) && 'card', placeOnBoard(task, facts)?.group]),
  );
  expect(places.map((all) => all.join('+') || '-').join(' ')).toBe(expected);
});

test('groups keep their order through moves, ties and removals', () => {
  const groups = new OrderedGroups();
  for (const [id, rank] of Object.entries({ a: 2, b: 1, d: 1, c: 1, e: 0 }))
    groups.put(id, { group: 'x', order: [0, rank] });
  groups.put('e', { group: 'x', order: [1, 0] });
  groups.put('c', { group: 'y', order: [] });
  groups.put('b', undefined);
  expect([groups.idsIn('x'), groups.idsIn('y')]).toEqual([['d', 'a', 'e'], ['c']]);
});
