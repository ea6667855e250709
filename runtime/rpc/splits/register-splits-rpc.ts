import { throwNotFound } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { splitMethods } from '../../../common/methods/splits.ts';
import { signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listSplits: Handler<'splits.list'> = (params, { services: { agents, splits } }) => {
  if (params.agentId) agents.require(params.agentId);
  return splits.list({ ...params });
};

const getSplit: Handler<'splits.get'> = ({ id }, { services }) =>
  services.splits.get(id) ?? throwNotFound('Split', { id });

const stopSplit: Handler<'splits.stop'> = (params, context) => {
  const { splits } = context.services;
  const { id, groupId } = params;
  if (!id && !groupId) rejectParam('id', 'a split id or a groupId');
  const group = id ? splits.get(id)?.group : splits.list({ groupId })[0];
  if (!group) throwNotFound(id ? 'Split' : 'Split group', id ? { id } : { groupId });
  if (groupId && group.id !== groupId) rejectParam('groupId', 'the group of that split');
  return { stopped: splits.stop(id ? { splitId: id } : { groupId: group.id }, signerOfCall(context)) };
};

export const registerSplitsRpc = registrar(splitMethods, {
  'splits.list': { agent: 'open', run: listSplits },
  'splits.get': { agent: 'open', run: getSplit },
  'splits.stop': { agent: 'person-secure', run: stopSplit },
});
