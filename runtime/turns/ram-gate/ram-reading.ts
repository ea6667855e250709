import { dropUndefined } from '../../../common/columns.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { MemoryFigures, Shortage } from './ram-report.ts';

/** In bytes. Only Windows has a commit charge: `commit` is what is still available of it. */
export interface RamReading {
  free: number;
  commit?: number;
  commitLimit?: number;
  pressured: boolean;
}

export function ramHeadroom(totalBytes: number): number {
  return Math.max(1536 * mebibyte, Math.ceil(totalBytes * 0.15));
}

/** What a turn that has only just started will take, but has not taken yet. */
export function reservationPerTurn(reading: RamReading): number {
  return (reading.commit === undefined ? 350 : 420) * mebibyte;
}

export function shortageOf(reading: RamReading, reserved: number, headroom: number): Shortage | undefined {
  const { free, commit, commitLimit = 0, pressured } = reading;
  if (commit !== undefined && commit - reserved < Math.max(1024 * mebibyte, Math.ceil(commitLimit * 0.1)))
    return 'commit';
  if (free - reserved < headroom) return 'ram';
  return pressured ? 'pressure' : undefined;
}

export function figuresOf({ free, commit, pressured }: RamReading, short: Shortage | undefined): MemoryFigures {
  return dropUndefined({
    freeMiB: inMebibytes(free),
    commitFreeMiB: commit === undefined ? undefined : inMebibytes(commit),
    pressured: pressured || undefined,
    short,
  });
}

export function commitUsedPercent({ commit, commitLimit }: RamReading): number | undefined {
  return commit !== undefined && commitLimit ? Math.round((1 - commit / commitLimit) * 1000) / 10 : undefined;
}

export function inMebibytes(bytes: number): number {
  return Math.round(bytes / mebibyte);
}
