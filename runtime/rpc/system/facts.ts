import { join } from 'node:path';
import { readOptionalId } from '../../../common/fields/params.ts';
import { ifBuilt, refuseNotBuilt } from '../../not-built.ts';
import type { RpcHandler, RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { guardedAsync } from '../../storage/log/log.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { is, nullable, takes } from '../schema.ts';
import { isThisPc } from './is-this-pc.ts';

export function addFactMethods(registry: RpcRegistry): void {
  registry.add(
    'system.info',
    { agent: 'open', person: 'member', params: takes('The version and place of this runtime.') },
    info,
  );
  registry.add(
    'system.resources',
    { agent: 'open', secure: true, params: takes('Memory, processors and child processes in use.') },
    (_, { extras }) => extras.system.resources(),
  );
  registry.add(
    'system.root',
    {
      agent: 'open',
      secure: true,
      params: takes('The data folder, its map and the workspace.', { device: nullable(is.id) }),
    },
    root,
  );
}

/** A colleague learns nothing of the PC's folders, addresses or notices. */
const info: RpcHandler = (_, context) => {
  const facts = context.extras.system.info();
  return personCallerOf(context) ? { version: facts.version, startedAt: facts.startedAt } : facts;
};

const root: RpcHandler = async (params, { services }) => {
  const { paths, rootMaps, settings, log } = services;
  if (!isThisPc(services, readOptionalId(params, 'device'))) refuseNotBuilt('the folders of another PC');
  await guardedAsync(log, 'data folder map not written', () => ifBuilt(rootMaps)?.writeRoot());
  const notice = settings.notice();
  const readme = join(paths.data, dataEntries.readme);
  return { path: paths.data, workspace: paths.workspace, readme, notices: notice ? [notice] : [] };
};
