import { isAbsolute } from 'node:path';
import { rejectParam } from '../../../common/fields/params.ts';
import { portabilityMethods } from '../../../common/methods/portability.ts';
import { type Handler, registrar } from '../registrar.ts';

const exportAgent: Handler<'agents.export'> = ({ id, includeKnowledge }, { extras }) =>
  extras.portability.exportAgent(id, { includeKnowledge });

const backUp: Handler<'system.backup'> = ({ dir }, { extras }) => {
  if (dir !== undefined && !isAbsolute(dir)) rejectParam('dir', 'an absolute path');
  return extras.portability.backup(dir);
};

const restore: Handler<'system.restore'> = ({ path, whole }, { extras }) => {
  if (!isAbsolute(path)) rejectParam('path', 'an absolute path');
  return extras.portability.restore(path, { whole });
};

const cancelRestore: Handler<'system.cancelRestore'> = (_, { extras }) => {
  extras.portability.cancelRestore();
  return { ok: true };
};

export const registerPortabilityRpc = registrar(portabilityMethods, {
  'agents.export': { agent: 'open', run: exportAgent },
  'system.backup': { agent: 'setup', script: true, secure: true, run: backUp },
  'system.restore': { agent: 'person', secure: true, run: restore },
  'system.cancelRestore': { agent: 'person', secure: true, run: cancelRestore },
});
