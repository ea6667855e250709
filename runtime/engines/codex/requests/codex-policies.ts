import { isAbsolute } from 'node:path';
import type { JsonObject } from '../../../../common/json.ts';
import type { FileScope } from '../../../security/gate/file-scope.ts';

/**
 * What a turn may do by itself; without a scope it only reads. The gate sees every edit, in either mode: it alone knows whose
 * words a file holds, and which folder inside a writable one is spared.
 */
export function codexPolicies(scope?: FileScope): JsonObject {
  const policy = (approvalPolicy: string, sandboxPolicy: JsonObject) => {
    return { approvalPolicy, approvalsReviewer: 'user', sandboxPolicy };
  };
  if (!scope) return policy('never', { type: 'readOnly', networkAccess: false });
  const { write, web } = scope;
  if (write === 'all') return policy('untrusted', { type: 'dangerFullAccess' });
  return policy('untrusted', {
    type: 'workspaceWrite',
    writableRoots: write.filter((folder) => isAbsolute(folder)),
    networkAccess: web === 'yes',
    excludeTmpdirEnvVar: true,
    excludeSlashTmp: true,
  });
}
