import { uptime } from 'node:os';
import { attempt } from '../../../common/attempt.ts';
import { decideLaunch, type LaunchDecision } from './decide-launch.ts';
import type { LaunchWords } from './launch-words.ts';
import { readRunState, writeRunState } from './run-state.ts';

export interface Launch extends LaunchDecision {
  /** Another process has to carry the app on. */
  handoff: boolean;
}

export function bootTime(now: number): number {
  return now - uptime() * 1000;
}

/** Once for each process that holds its company. */
export function takeLaunch(dataDir: string, { launcher }: LaunchWords, platform = process.platform): Launch {
  const now = Date.now();
  const source = launcher ? 'task' : 'person';
  const decision = decideLaunch(readRunState(dataDir), { source, now, bootAt: bootTime(now), pid: process.pid });
  // The task of Windows ends what it started after some minutes. The process that follows takes the launch itself.
  const handoff = decision.start && launcher && platform === 'win32';
  const { write } = decision;
  // A full disk keeps nobody out.
  if (write && !handoff) attempt(() => writeRunState(dataDir, write));
  return { ...decision, handoff };
}
