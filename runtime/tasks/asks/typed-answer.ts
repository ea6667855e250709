import { setFields } from '../../../common/columns.ts';
import type { Task } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { findTodo, type TodoRef } from './block-todo.ts';

const maxDevices = 20;

/**
 * What the person has typed into an ask lies on their device alone. The to-do tells which devices hold some, or the next
 * words in the chat would be taken for the answer.
 */
export function noteTypedOn(services: Services, ref: TodoRef, deviceId: string, typed: boolean): void {
  const { tasks } = services;
  const todo = findTodo(services, ref);
  const before = todo?.ledger.typedOn ?? [];
  if (!todo || isClosedStatus(todo.status) || before.includes(deviceId) === typed) return;
  const others = before.filter((id) => id !== deviceId);
  const typedOn = typed ? [...others, deviceId].slice(-maxDevices) : others;
  tasks.emit(tasks.mutate(todo.id, ({ ledger }) => setFields(ledger, { typedOn })));
}

/** What lies on a device that was removed comes back from nowhere. */
export function isBeingAnswered({ pcs }: Pick<Services, 'pcs'>, { ledger }: Task): boolean {
  return (ledger.typedOn ?? []).some((deviceId) => pcs.store.get(deviceId)?.revokedAt === undefined);
}
