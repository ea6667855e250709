import { join } from 'node:path';
import { dataEntries } from '../../storage/data-entries.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';
import { requireThisPc } from './require-this-pc.ts';

export const getResources: Handler<'system.resources'> = (_, { extras }) => extras.system.resources();

/** A colleague learns nothing of the PC's folders, addresses or notices. */
export const getSystemInfo: Handler<'system.info'> = (_, context) => {
  const facts = context.extras.system.info();
  return personCallerOf(context) ? { version: facts.version, startedAt: facts.startedAt } : facts;
};

export const getRoot: Handler<'system.root'> = ({ device }, { services }) => {
  const { paths, rootMaps, settings } = services;
  requireThisPc(services, device);
  rootMaps.writeRoot();
  const notice = settings.notice();
  const readme = join(paths.data, dataEntries.readme);
  return { path: paths.data, workspace: paths.workspace, readme, notices: notice ? [notice] : [] };
};
