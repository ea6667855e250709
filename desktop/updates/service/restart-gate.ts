import { secondMs } from '../../../common/time/durations.ts';

export interface RestartFacts {
  /** The window holds nothing that a restart would lose. */
  rendererReady: boolean;
  /** No work is under way. */
  runtimeReady: boolean;
  /** Since the person last used keyboard or mouse. */
  idleSeconds: number;
}

/** "wait" looks again after `ms`, or when the window says that it is ready. */
export type RestartVerdict = { now: 'never' | 'restart' } | { now: 'wait'; ms?: number };

const idleLimit = 60;

/** Whether the app may restart into an update by itself. */
export function restartGate(
  allowed: boolean,
  { rendererReady, runtimeReady, idleSeconds }: RestartFacts,
): RestartVerdict {
  if (!allowed) return { now: 'never' };
  const isActive = idleSeconds < idleLimit;
  if (rendererReady && runtimeReady && !isActive) return { now: 'restart' };
  if (!rendererReady) return { now: 'wait' };
  const untilIdle = isActive ? Math.max(1, idleLimit - Math.floor(idleSeconds)) : 0;
  return { now: 'wait', ms: Math.max(untilIdle, runtimeReady ? 0 : 30) * secondMs };
}
