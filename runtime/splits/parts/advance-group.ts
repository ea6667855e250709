import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { hasEnded } from '../../../common/records/split.ts';
import { groupNote, wakeOrigin } from '../origin-wakes.ts';
import type { SplitCore } from '../split-core.ts';

const howEnded = { failed: 'failed', stopped: 'was stopped', skipped: 'was skipped' } as const;

/** Queues the parts of a running group that need wait no longer, skips those that cannot run, and settles the group. */
export function advanceGroup(core: SplitCore, groupId: string): void {
  const { store, now } = core;
  const group = store.getGroup(groupId);
  if (group?.status !== 'running') return;
  const parts = new Map(core.partsOf(group).map((part) => [part.idx, part]));
  // A part waits for earlier ones only, so one pass in their order sees every consequence.
  for (const part of parts.values()) {
    if (part.status !== 'pending') continue;
    const change = nextStep(part, parts, now);
    const changed = change && store.updateSplit(part.id, change);
    if (changed) parts.set(part.idx, changed);
  }
  settleGroup(core, group, [...parts.values()]);
}

function nextStep(part: SplitPart, parts: ReadonlyMap<number, SplitPart>, now: number): Partial<SplitPart> | undefined {
  const before = part.after.flatMap((idx) => parts.get(idx) ?? []);
  for (const { idx, status } of before) {
    if (status === 'failed' || status === 'stopped' || status === 'skipped') {
      return { status: 'skipped', endedAt: now, error: `Part #${idx}, which it builds on, ${howEnded[status]}.` };
    }
  }
  return before.every(({ status }) => status === 'done') ? { status: 'queued' } : undefined;
}

/** The group and the wake for its origin change together, so that a crash cannot lose the results. */
function settleGroup(core: SplitCore, group: SplitGroup, parts: readonly SplitPart[]): void {
  if (!parts.every(hasEnded)) return;
  const { services, store, waits } = core;
  services.db.tx(() => {
    store.updateGroup(group.id, { status: 'settled', endedAt: core.now });
    // A call that waits for its parts takes their results in by itself.
    const isNews = parts.some(({ id, gatheredAt }) => gatheredAt === undefined && !waits.waitingFor(id));
    if (isNews) wakeOrigin(core, group, groupNote(group, parts));
  });
}
