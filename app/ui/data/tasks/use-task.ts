import { useEffect } from 'preact/hooks';
import { rpc } from '../../foundation/link/rpc.ts';
import { isRefusedForGood } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { SignalMap } from '../signal-map.ts';
import type { TaskRecord } from './task-records.ts';
import { putTask, taskRecords } from './task-store.ts';

/** Version numbers look like task ids, so an id that names nothing is asked for only once. */
const unknownIds = new SignalMap<true>();
const lookups = new Set<string>();

/** Null when the task is gone or closed to the person; nothing while it is looked up. */
export function useTask(id: string): TaskRecord | null | undefined {
  const task = taskRecords.get(id) ?? (unknownIds.has(id) ? null : undefined);
  const missing = task === undefined && rpc.isOpen && canCall('tasks.get');
  useEffect(() => {
    if (missing) void fetchTask(id);
  }, [id, missing]);
  return task;
}

/** One after the other: a text full of numbers must not use up the link's requests. */
let queue = Promise.resolve();

function fetchTask(id: string): void {
  if (lookups.has(id)) return;
  lookups.add(id);
  queue = queue.then(async () => {
    try {
      putTask(await rpc.call('tasks.get', { id }));
    } catch (error) {
      if (isRefusedForGood(error)) unknownIds.set(id, true);
    }
    lookups.delete(id);
  });
}
