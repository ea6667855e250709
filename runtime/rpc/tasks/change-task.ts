import { humanId } from '../../../common/ids.ts';
import type { Handler } from '../registrar.ts';

export const updateTask: Handler<'tasks.update'> = (params, { services: { tasks } }) => {
  const { id } = tasks.require(params.id);
  const { rev, patch } = params;
  return tasks.update(id, patch, humanId, rev);
};

export const giveTask: Handler<'tasks.give'> = (params, { services: { tasks } }) =>
  tasks.give(tasks.require(params.id).id, params.to, humanId, { note: params.note });

export const undoTask: Handler<'tasks.undo'> = (params, { services: { tasks } }) =>
  tasks.undo(tasks.require(params.id).id, humanId, params.changeId);

export const handOverItem: Handler<'tasks.handOverItem'> = async (params, { services: { tasks } }) => {
  const { id } = tasks.require(params.id);
  await tasks.handOverItem(id, params.itemId, params.to, humanId);
  return tasks.requireView(id);
};

export const runTaskAgain: Handler<'tasks.runAgain'> = (params, { services: { tasks } }) =>
  tasks.runAgain(tasks.require(params.id).id, humanId, { title: params.title });

export const deleteTask: Handler<'tasks.delete'> = ({ id }, { services: { tasks } }) => {
  tasks.remove(tasks.require(id).id, humanId);
  return { ok: true };
};
