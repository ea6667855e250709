import { mkdirSync } from 'node:fs';
import { systemErrorCode } from '../../common/errors.ts';

/** Does what needs the folder, which is made when it isn't there. To look each time costs more than to fail once. */
export function inFolder<Result>({ path, mode }: { path: string; mode: number }, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    if (systemErrorCode(error) !== 'ENOENT') throw error;
    mkdirSync(path, { recursive: true, mode });
    return work();
  }
}
