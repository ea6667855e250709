import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs } from '../../../common/time/durations.ts';

export type Shortage = 'commit' | 'ram' | 'pressure';

export interface BigProgram {
  name: string;
  bytes: number;
}

export interface MemoryFigures {
  freeMiB: number;
  /** Windows only. */
  commitFreeMiB?: number;
  pressured?: true;
  short?: Shortage;
}

/** What a waiting turn is told. */
export interface RamWaitReport extends MemoryFigures {
  reservedMiB: number;
  targetMiB: number;
  /** This and the rest come only with the reports of a long wait. */
  waitedMs?: number;
  /** What the gate closed. */
  relieved?: string;
  apps?: BigProgram[];
}

/** What the status file shows while turns wait. */
export interface RamWaitState extends MemoryFigures {
  waiting: number;
  /** Of the oldest. */
  waitedMs: number;
  commitUsedPct?: number;
  relieved?: string;
  apps?: BigProgram[];
}

export function programText({ name, bytes }: BigProgram): string {
  return `${name} (${gigabytes(bytes / mebibyte)} GB)`;
}

/** For the chat status of a turn that has waited long. */
export function longWaitText(report: RamWaitReport): string {
  const { waitedMs = 0, short, freeMiB, commitFreeMiB = freeMiB, relieved, apps = [] } = report;
  const minutes = Math.max(1, Math.floor(waitedMs / minuteMs));
  const free = short === 'pressure' ? '' : ` (${gigabytes(short === 'commit' ? commitFreeMiB : freeMiB)} GB free)`;
  const closed = relieved ? ` Tamsel closed ${relieved}.` : '';
  const advice = apps.length > 0 ? ` Closing ${apps.slice(0, 2).map(programText).join(' or ')} would help.` : '';
  return `Waiting ${minutes} min for free memory – this PC is full${free}.${closed} It starts by itself.${advice}`;
}

export function gigabytes(mebibytes: number): string {
  return (Math.max(0, mebibytes) / 1024).toFixed(1);
}
