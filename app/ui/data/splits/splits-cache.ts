import { signal } from '@preact/signals';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { SplitGroupView, SplitPartView } from '../../../../common/records/split.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { liveRuns } from '../organisation.ts';
import { byId } from '../record-lists.ts';

type SplitQuery = Sent<'splits.list'>;

const maxGroups = 120;
const reloadDelayMs = 250;

/** The newest first. */
export const splitsCache = signal<ReadonlyMap<string, SplitGroupView>>(new Map());

const watched = new Set<{ query: SplitQuery }>();
const loads = new Map<string, Promise<SplitGroupView[]>>();

export function upsertSplits(groups: readonly SplitGroupView[]): void {
  const all = [...byId([...splitsCache.peek().values(), ...groups]).values()];
  splitsCache.value = byId(all.sort((a, b) => b.createdAt - a.createdAt).slice(0, maxGroups));
}

/** Equal queries share one call; a failure gives no groups. */
function loadSplits(query: SplitQuery): Promise<SplitGroupView[]> {
  if (!canCall('splits.list')) return Promise.resolve([]);
  const key = JSON.stringify(query);
  const read = async () => {
    const groups = await rpc.call('splits.list', query).catch(() => []);
    loads.delete(key);
    upsertSplits(groups);
    return groups;
  };
  const load = loads.get(key) ?? read();
  loads.set(key, load);
  return load;
}

/** Loads the query now and whenever the link opens; gives the function that lets go. */
export function watchSplits(query: SplitQuery): () => void {
  const watch = { query };
  watched.add(watch);
  void loadSplits(query);
  return () => void watched.delete(watch);
}

export function findSplit(partId: string): { split: SplitPartView; group: SplitGroupView } | undefined {
  const parts = [...splitsCache.value.values()].flatMap((group) => group.splits.map((split) => ({ split, group })));
  return parts.find(({ split }) => split.id === partId);
}

/** The oldest first. */
export function splitGroupsOfRun(runId: string): SplitGroupView[] {
  return [...splitsCache.value.values()].filter(({ parentRunId }) => parentRunId === runId).reverse();
}

export function wireSplits(): void {
  rpc.on('split.upserted', (group) => upsertSplits([group]));
  rpc.onOpen(() => Promise.all([...watched].map(({ query }) => loadSplits(query))));
  let before: LiveActivity[] = [];
  const due = new Set<string>();
  liveRuns.subscribe((runs) => {
    const now = runs.filter(({ split }) => split);
    const missingIn = (others: LiveActivity[]) => (run: LiveActivity) =>
      others.every(({ runId }) => runId !== run.runId);
    for (const { agentId } of [...now.filter(missingIn(before)), ...before.filter(missingIn(now))]) {
      if (!due.has(agentId)) setTimeout(() => due.delete(agentId) && loadSplits({ agentId, limit: 12 }), reloadDelayMs);
      due.add(agentId);
    }
    before = now;
  });
}
