import { isAbsolute } from 'node:path';
import type { JsonObject } from '../../../../common/json.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';

export type Access = 'full' | 'read';

/** What a turn may do by itself. `sandbox` is given in Secure mode. */
export function codexPolicies(access: Access, sandbox?: FileScope): JsonObject {
  const policy = (approvalPolicy: string, sandboxPolicy: JsonObject) => {
    return { approvalPolicy, approvalsReviewer: 'user', sandboxPolicy };
  };
  if (access === 'read') return policy('never', { type: 'readOnly', networkAccess: false });
  if (!sandbox) return policy('on-request', { type: 'dangerFullAccess' });

  const { commands, write, web, closed, guarded } = sandbox;
  // Codex's sandbox cannot spare a folder inside a writable one. Only the gate can, so it must see every edit.
  const approval = commands === 'ask' || closed.length + guarded.length > 0 ? 'untrusted' : 'on-request';
  if (write === 'all') return policy(approval, { type: 'dangerFullAccess' });
  return policy(approval, {
    type: 'workspaceWrite',
    writableRoots: write.filter((folder) => isAbsolute(folder)),
    networkAccess: web === 'yes',
    excludeTmpdirEnvVar: true,
    excludeSlashTmp: true,
  });
}
