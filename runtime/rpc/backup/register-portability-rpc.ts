import { isAbsolute } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { portabilityMethods } from '../../../common/methods/portability.ts';
import { deleteKeptCopy, isKeptCopy } from '../../backup/restore/kept-copy.ts';
import { hasStagedRestore } from '../../backup/restore/restore-marker.ts';
import { type Handler, registrar } from '../registrar.ts';

const exportAgent: Handler<'agents.export'> = ({ id, includeKnowledge, includeLines }, { extras }) =>
  extras.portability.exportAgent(id, { includeKnowledge, includeLines });

const backUp: Handler<'system.backup'> = ({ dir }, { extras }) => {
  if (dir !== undefined && !isAbsolute(dir)) rejectParam('dir', 'an absolute path');
  return extras.portability.backup(dir);
};

const restore: Handler<'system.restore'> = ({ path, whole }, { extras }) => {
  if (!isAbsolute(path)) rejectParam('path', 'an absolute path');
  return extras.portability.restore(path, { whole });
};

const deleteReplaced: Handler<'system.deleteReplaced'> = async ({ path }, { services: { paths, log } }) => {
  if (!isKeptCopy(paths.data, path)) rejectParam('path', 'a before-restore folder of the company');
  if (hasStagedRestore(paths.data)) throw new OstrelError('conflict', 'A restore waits for the next start.');
  await deleteKeptCopy(paths.data, path);
  log.info('replaced data deleted', { path });
  return { ok: true };
};

const cancelRestore: Handler<'system.cancelRestore'> = (_, { extras }) => {
  extras.portability.cancelRestore();
  return { ok: true };
};

export const registerPortabilityRpc = registrar(portabilityMethods, {
  'agents.export': { agent: 'open', run: exportAgent },
  'system.backup': { agent: 'setup', script: true, secure: true, run: backUp },
  'system.restore': { agent: 'person', secure: true, run: restore },
  'system.deleteReplaced': { agent: 'person', secure: true, run: deleteReplaced },
  'system.cancelRestore': { agent: 'person', secure: true, run: cancelRestore },
});
