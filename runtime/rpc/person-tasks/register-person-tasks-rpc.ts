import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { addPersonLine } from '../tasks/register-add-line-rpc.ts';
import { addPersonTaskChanges } from './change-task.ts';
import { createPersonTask } from './create-task.ts';
import { addPersonTaskEndings } from './finish-task.ts';
import { addPersonTaskReads } from './read-tasks.ts';

/** Colleagues call the owner's task methods by the same names, act under their own id and see only their part. */
export function registerPersonTasksRpc(registry: RpcRegistry): void {
  addPersonTaskReads(registry);
  registry.addPerson('tasks.create', createPersonTask);
  registry.addPerson('tasks.addLine', addPersonLine);
  addPersonTaskChanges(registry);
  addPersonTaskEndings(registry);
}
