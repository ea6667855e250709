import type { LiveActivity } from '../../../../../common/records/activity.ts';

export interface WorkCard {
  key: string;
  /** Absent when only parts of its split work still run. */
  run?: LiveActivity;
  /** The running turns of its parts. */
  parts: LiveActivity[];
  startedAt: number;
  /** The turn in the log that this is about, once it is known. */
  logged?: string;
}

/** What an agent works on now, the oldest first: its turns, each with the parts that it split off. */
export function workCards(
  runs: readonly LiveActivity[],
  originOf: (groupId: string) => string | undefined,
): WorkCard[] {
  const cards = new Map<string, WorkCard>();
  for (const run of runs)
    if (!run.split)
      cards.set(run.runId, { key: run.runId, run, parts: [], startedAt: run.startedAt, logged: run.runId });
  for (const run of runs.toSorted((a, b) => (a.split?.idx ?? 0) - (b.split?.idx ?? 0))) {
    if (!run.split) continue;
    const logged = originOf(run.split.groupId);
    const key = logged && cards.has(logged) ? logged : `split:${run.split.groupId}`;
    const { parts = [], startedAt = run.startedAt, ...card } = cards.get(key) ?? { key, logged };
    cards.set(key, { ...card, parts: [...parts, run], startedAt: Math.min(startedAt, run.startedAt) });
  }
  return [...cards.values()].sort((a, b) => a.startedAt - b.startedAt);
}
