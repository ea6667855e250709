import { throwNotFound } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { Handler } from '../registrar.ts';

export const listSplits: Handler<'splits.list'> = (params, { services: { agents, splits } }) => {
  if (params.agentId) agents.require(params.agentId);
  return splits.list({ ...params });
};

export const getSplit: Handler<'splits.get'> = ({ id }, { services }) =>
  services.splits.get(id) ?? throwNotFound('Split', { id });

export const stopSplit: Handler<'splits.stop'> = (params, { services: { splits } }) => {
  const { id, groupId } = params;
  if (!id && !groupId) rejectParam('id', 'a split id or a groupId');
  const group = id ? splits.get(id)?.group : splits.list({ groupId })[0];
  if (!group) throwNotFound(id ? 'Split' : 'Split group', id ? { id } : { groupId });
  if (groupId && group.id !== groupId) rejectParam('groupId', 'the group of that split');
  return { stopped: splits.stop(id ? { splitId: id } : { groupId: group.id }, humanId) };
};
