import { statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';

/** Some disks give the number of a deleted folder to the next one, so its birth counts, too. */
export function identityOf(folder: string): string | undefined {
  const status = attempt(() => statSync(folder));
  return status?.isDirectory() ? `${status.dev}:${status.ino}:${Math.round(status.birthtimeMs)}` : undefined;
}
