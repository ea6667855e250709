import { hourMs, minuteMs } from '../../../common/time/durations.ts';

export const quitCauses = ['person', 'update', 'system', 'launcher'] as const;
export type QuitCause = (typeof quitCauses)[number];

/** How the company's app last ran, as `run-state.json` holds it. */
export interface RunState {
  state: 'running' | 'quit';
  at: number;
  pid?: number;
  /** The recent unexpected ends, the oldest first. */
  ends?: number[];
  by?: QuitCause;
  /** When the app stopped being started again. */
  capped?: number;
}

export type StartNoticeKind = 'restarted' | 'capped';

export interface LaunchDecision {
  start: boolean;
  reason: 'start' | 'resume' | 'signin' | 'unexpected' | 'capped' | 'updating' | 'quit';
  write?: RunState;
  notice?: StartNoticeKind;
}

export interface LaunchFacts {
  /** A person, or an entry of the system that starts the app after sign-in. */
  source: 'person' | 'task';
  now: number;
  /** When the PC started. */
  bootAt: number;
  pid: number;
}

/** Unexpected ends count for so long; with the third of them the app stays closed for as long. */
export const countedMs = hourMs;
export const maxEnds = 3;
/** So long a quit by the person holds, unless the PC starts anew. */
export const quitHoldMs = 12 * hourMs;
/** The installer runs meanwhile. */
const updateHoldMs = 10 * minuteMs;

/** Whether a launch becomes a running app. One by the person always does. */
export function decideLaunch(before: RunState | undefined, facts: LaunchFacts): LaunchDecision {
  const { source, now, bootAt, pid } = facts;
  const recent = (before?.ends ?? []).filter((end) => end <= now && now - end < countedMs);
  const crashed = before?.state === 'running' && before.at >= bootAt;
  const ends = crashed ? [...recent, now].slice(-maxEnds) : recent;
  const write: RunState = { state: 'running', at: now, pid, ...(ends.length > 0 && { ends }) };
  const start = (reason: LaunchDecision['reason'], notice?: StartNoticeKind) => ({
    start: true,
    reason,
    write,
    notice,
  });
  const stay = (reason: LaunchDecision['reason']) => ({ start: false, reason });

  if (source === 'person' || !before) return start('start');
  const since = now - before.at;
  if (before.capped !== undefined) return now - before.capped >= countedMs ? start('signin') : stay('capped');
  if (crashed && ends.length >= maxEnds) {
    const capped: RunState = { state: 'quit', by: 'launcher', at: now, ends, capped: now };
    return { start: false, reason: 'capped', write: capped, notice: 'capped' };
  }
  if (crashed) return start('unexpected', 'restarted');
  if (before.state === 'running') return start('resume');
  if (before.by === 'update' && since < updateHoldMs) return stay('updating');
  if (before.by === 'update' || before.by === 'system') return start('resume');
  return since >= quitHoldMs || before.at < bootAt ? start('signin') : stay('quit');
}
