import type { Clock } from '../../../../common/time/clock.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import type { Outside } from '../../../outside/outside.ts';

export interface InstallOptions {
  dataDir: string;
  outside: Outside;
  clock: Clock;
  progress?(phase: 'downloading' | 'unpacking', done: number, total: number): void;
  signal?: AbortSignal;
  timers?: Timers;
  freeBytes?(folder: string): number;
}
