import { expect, onTestFinished, test } from 'vitest';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { replaceTasks } from '../data/tasks/task-store.ts';
import { waitingText } from './task-texts.ts';

test.each([
  [['book'], 'Waiting on “Book the hall”'],
  [['invited', 'book', 'cake'], 'Waiting on “Book the hall” and 1 more'],
  [['gone'], 'Waiting on another task'],
])('work that waits on %j says so', (ids, text) => {
  onTestFinished(() => replaceTasks([]));
  replaceTasks([
    sampleTask('book', { title: 'Book the hall' }),
    sampleTask('invited', { status: 'done' }),
    sampleTask('cake'),
  ]);
  const waitingOn = { on: 'task', ids, why: 'Waiting on other tasks', since: 0 } as const;
  expect(waitingText(sampleTask('party', { status: 'waiting', waitingOn }))).toBe(text);
});
