import { readOptionalNumber, readOptionalString, readString } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { maxTarget, patchKeys, readTaskPatch, requireTask } from './task-params.ts';

const updateParams = takesOnly(
  'Changes a task; with rev, only while it is still at that revision.',
  { id: is.id, rev: nullable(is.integer()), patch: { description: `An object with any of ${patchKeys.join(', ')}.` } },
  ['id'],
);

const giveParams = takesOnly(
  'Gives a task to "me", "team", an agent or a colleague.',
  { id: is.id, to: is.text(), note: nullable(is.text()) },
  ['id', 'to'],
);

const undoParams = takesOnly(
  "Takes back a task's newest change of the last 24 hours, or the one named.",
  { id: is.id, changeId: nullable(is.text()) },
  ['id'],
);

export function addTaskChanges(registry: RpcRegistry): void {
  registry.add('tasks.update', { agent: 'open', params: updateParams }, (params, { services }) => {
    const { id } = requireTask(services, params);
    const rev = readOptionalNumber(params, 'rev', { min: 0 });
    return services.tasks.update(id, readTaskPatch(params.patch), humanId, rev);
  });

  registry.add('tasks.give', { agent: 'open', params: giveParams }, (params, { services }) => {
    const { id } = requireTask(services, params);
    const to = readString(params, 'to', { max: maxTarget });
    const note = readOptionalString(params, 'note', { max: 4000, multiline: true });
    return services.tasks.give(id, to, humanId, { note });
  });

  registry.add('tasks.undo', { agent: 'open', params: undoParams }, (params, { services }) => {
    const { id } = requireTask(services, params);
    return services.tasks.undo(id, humanId, readOptionalString(params, 'changeId', { max: 40 }));
  });
}
