import { expect, test } from 'vitest';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import type { Task, WaitingOn } from '../../records/task.ts';
import { buildCards } from './build-cards.ts';
import { askQuestion, isOpenQuestion, splitWaitReason } from './card-texts.ts';

const waits = (id: string, assigneeId: string, wait: Partial<WaitingOn>, more: Partial<Task> = {}) =>
  sampleTask(id, {
    assigneeId,
    status: 'waiting',
    waitingOn: { on: 'who', who: 'human', why: 'Go?', since: 5, ...wait },
    ...more,
  });
const ask = (id: string, more: Partial<Task> = {}) => sampleTask(id, { createdBy: 'ben', ...more });

test('waits gather under their ask or their question; resting cards come last', () => {
  const cards = buildCards(
    [
      waits('rests', 'ben', { later: true, until: 200, since: 1 }),
      waits('b', 'ida', { why: 'Site: is the café ready? I need it today.', since: 9 }),
      waits('a', 'ben', { why: 'Is the cafe ready?', since: 3 }),
      ask('ask', { parentId: 'quest', notes: ' Why ', widget: { type: 'approve', title: 'Pay?' } }),
      waits('quest', 'mara', {}, { kind: 'quest' }),
      waits('after', 'ida', { on: 'task', ids: ['other'], since: 2 }, { dependsOn: ['ask'] }),
      ask('nobody-waits'),
      waits('paused', 'ida', { on: 'paused' }, { dependsOn: ['ask'] }),
      waits('on-ann', 'ida', { who: 'per_ann00000' }),
    ],
    100,
  );
  expect(cards).toMatchObject([
    {
      key: 'ask:ask',
      kind: 'accept',
      question: 'Pay?',
      context: 'Why',
      taskIds: ['ask', 'after', 'quest'],
      from: ['ben', 'ida', 'mara'],
      since: 1,
    },
    { key: 'q:is the cafe ready', kind: 'ready', taskIds: ['a', 'b'], since: 3, later: false },
    { key: 'q:go', later: true, until: 200 },
  ]);
});

test.each([
  [{ type: 'confirm' }, 'ready'],
  [{ type: 'choice', options: ['A', { label: 'B', value: 'b' }, 'C'] }, 'choice'],
  [{ type: 'choice', options: ['A', 'B', 'C', 'D'] }, 'open'],
  [{ type: 'choice', options: ['A'], multi: true }, 'open'],
  [{ type: 'form' }, 'open'],
])('the card of %j is answered as "%s"', (widget, kind) => {
  expect(buildCards([ask('ask', { widget }), waits('work', 'ben', { on: 'task', ids: ['ask'] })], 1)).toMatchObject([
    { kind },
  ]);
});

test.each([
  ['Anna – send v1.2 now? It is late. Very.', 'Send v1.2 now?', 'It is late. Very.'],
  ['Approval:', 'Approval:', ''],
  ['Ready? Note: soon', 'Ready?', 'Note: soon'],
  ['Is 14:30 fine?', 'Is 14:30 fine?', ''],
  ['Does https://example.org load?', 'Does https://example.org load?', ''],
])('the question in %j', (why, question, context) => {
  expect(splitWaitReason(why)).toEqual({ question, context });
});

test.each([
  ['Which addresses are right?', true],
  ['Wofür ist die Rechnung?', true],
  ['Was the hall booked?', false],
  ['Wohnung frei?', false],
  ['When the guests come, we start.', false],
])('%s is answered in words alone: %s', (question, expected) => {
  expect(isOpenQuestion(question)).toBe(expected);
});

test('a cut title gives way to the text it was cut from', () => {
  const widget = { type: 'confirm', label: 'Other', instructions: 'Sign  the whole lease' };
  expect(askQuestion(ask('ask', { title: 'Sign the wh…', widget }))).toBe('Sign  the whole lease');
});
