import type { Task } from '../../common/records/task.ts';

/** An open to-do of the owner, to be put straight into the task store. */
export function sampleTask(id: string, fields: Partial<Task> = {}): Task {
  return {
    id,
    kind: 'todo',
    title: id,
    notes: '',
    status: 'open',
    assigneeKind: fields.assigneeId ? 'agent' : 'human',
    createdBy: 'human',
    priority: 0,
    sort: 0,
    rev: 0,
    ledger: {},
    createdAt: 1,
    updatedAt: 1,
    ...fields,
  };
}
