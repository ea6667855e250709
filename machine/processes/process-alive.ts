import { systemErrorCode } from '../../common/errors.ts';

export function processAlive(pid: number): boolean {
  // 0 and below name whole groups.
  if (!Number.isSafeInteger(pid) || pid < 1) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return systemErrorCode(error) === 'EPERM';
  }
}
