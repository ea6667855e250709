import { expect, test } from 'vitest';
import type { TaskLedger } from '../records/task-ledger.ts';
import { checklistOf, planSteps, storeSteps } from './steps.ts';

test('a plan edited as texts keeps the id, owner and task of every step that is still there', () => {
  const ledger: TaskLedger = {};
  storeSteps(ledger, [{ text: 'Book', owner: 'ben', taskId: 't1' }, { text: ' ' }, { text: 'Pay' }, { text: 'Go' }]);
  storeSteps(ledger, planSteps(['Pack', '✓  BOOK', 'Go', 'Go']));
  expect(ledger).toEqual({
    plan: ['Pack', '✓ BOOK', 'Go', 'Go'],
    checklist: [
      { id: 'p4', text: 'Pack', done: false },
      { id: 'p1', text: 'BOOK', done: true, owner: 'ben', taskId: 't1' },
      { id: 'p3', text: 'Go', done: false },
      { id: 'p5', text: 'Go', done: false },
    ],
  });
  expect(checklistOf({ ...ledger, plan: ['book'] })).toEqual([
    { id: 'p1', text: 'book', done: false, owner: 'ben', taskId: 't1' },
  ]);
});

test('an open step that looks ticked stays open, a 21st is dropped, and none leaves no checklist', () => {
  const ledger: TaskLedger = {};
  storeSteps(ledger, [{ text: '✓ marks' }, ...Array.from({ length: 20 }, (_, n) => ({ text: `Step ${n}` }))]);
  expect(ledger.plan).toHaveLength(20);
  expect(checklistOf({ plan: ledger.plan })[0]).toEqual({ id: 'p1', text: '✓ marks', done: false });
  storeSteps(ledger, []);
  expect(ledger).toEqual({ plan: [] });
});
