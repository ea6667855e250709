import { readFileSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';

const rereadMs = 1000;
let known: number | undefined;
let readAt = 0;

/** How many files this process may have open at once. Each connection is one. On Linux that may change as it runs. */
export function maxOpenFiles(): number {
  const isLinux = process.platform === 'linux';
  const now = performance.now();
  if (known !== undefined && (!isLinux || now - readAt < rereadMs)) return known;
  readAt = now;
  // With no file left to open, what was read last still holds.
  known = attempt(isLinux ? fromSystem : fromReport) ?? known ?? Number.POSITIVE_INFINITY;
  return known;
}

function fromSystem(): number | undefined {
  return numberIn(/^Max open files +(\w+)/m.exec(readFileSync('/proc/self/limits', 'utf8'))?.[1]);
}

/** Windows has no such limit. The report takes long once many connections are open. */
function fromReport(): number | undefined {
  const { userLimits } = process.report.getReport() as { userLimits?: { open_files?: { soft?: unknown } } };
  return numberIn(userLimits?.open_files?.soft);
}

function numberIn(limit: unknown): number | undefined {
  return Number(limit) || undefined;
}
