import { expect, test } from 'vitest';
import { afterLoad, type IncomingTask, mergeTasks } from './task-records.ts';

const task = (id: string, fields: Partial<IncomingTask> = {}) =>
  ({ id, rev: 1, status: 'open', sort: 0, createdAt: 0, ...fields }) as IncomingTask;

test('an older revision changes nothing, and a newer one clears what it lacks', () => {
  const held = mergeTasks(new Map(), [task('a', { rev: 7, at: 5, conversationTitle: 'Launch' })]);
  expect(mergeTasks(held, [task('a', { rev: 5 })]).get('a')).toMatchObject({ rev: 7, at: 5 });
  const newer = mergeTasks(held, [task('a', { rev: 8 })]).get('a');
  expect([newer?.at, newer?.conversationTitle]).toEqual([undefined, 'Launch']);
});

test('a load drops the open tasks it lacks with their parts, and brings the steps of the others', () => {
  const held = mergeTasks(new Map(), [
    task('gone'),
    task('its part', { status: 'done', parentId: 'gone' }),
    task('finished', { status: 'done' }),
  ]);
  const steps = [
    task('late', { parentId: 'quest', sort: 2 }),
    task('early', { parentId: 'quest', sort: 1, status: 'done' }),
  ];
  const tasks = afterLoad(held, [task('quest', { steps })]);
  expect([...tasks.keys()].sort()).toEqual(['early', 'finished', 'late', 'quest']);
});
