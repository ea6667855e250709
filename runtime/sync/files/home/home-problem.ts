import { dirname } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { pathWithin } from '../../../security/real-path.ts';
import type { Services } from '../../../services.ts';

/** Why that folder cannot be the same on this PC and others, if it can't. `pc` is this PC's name. */
export function homeProblem(
  { paths, security }: Pick<Services, 'paths' | 'security'>,
  agentId: string,
  home: string,
  pc: string,
): string | undefined {
  const isFolderPath = process.platform === 'win32' ? /^[a-z]:[\\/]/i.test(home) : /^\/(?!\/)/.test(home);
  if (!isFolderPath) return `${home} is no folder path on ${pc}`;
  if (dirname(home) === home || pathWithin(paths.data, home) || pathWithin(home, paths.data)) {
    return `${home} is no project folder on ${pc}`;
  }
  const step = { agentId, runId: undefined, capability: 'write', path: home, isFolder: true } as const;
  if (attempt(() => security.check(step)) === 'open') return undefined;
  return `changing files in ${home} is closed to me on ${pc}`;
}
