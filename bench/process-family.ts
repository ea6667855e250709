import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** A process with all that it started, itself first. */
export function processFamily(pid: number): number[] {
  const rows = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' }).trim().split('\n');
  const pairs = rows.map((row) => row.trim().split(/\s+/).map(Number));
  const all = [pid];
  for (const parent of all) for (const [child = 0, of] of pairs) if (of === parent) all.push(child);
  return all;
}

/** In megabytes. What they share counts once. */
export function memoryOf(pids: number[]): number {
  const kb = (pid: number) => {
    try {
      return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0);
    } catch {
      return 0;
    }
  };
  return pids.reduce((sum, pid) => sum + kb(pid), 0) / 1024;
}
