import { dropUndefined, eachField } from '../../common/columns.ts';
import type { Run } from '../../common/records/run.ts';
import { wholeRun } from '../../common/records/run-cost.ts';
import type { PartRun, SplitGroup, SplitGroupView, SplitPart } from '../../common/records/split.ts';
import { splitThread } from '../../common/threads.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import type { RunService } from '../turns/journal/run-service.ts';
import { closeThread } from '../turns/sessions/close-thread.ts';
import { forgetEnd } from './parts/decided-end.ts';
import { forgetPartNotes } from './parts/part-notes.ts';
import { SplitStore } from './split-store.ts';
import { SplitWaits } from './split-waits.ts';
import type { SplitWorktrees } from './split-worktrees.ts';

const announceGapMs = 50;

/** What the steps of split work share. */
export class SplitCore {
  readonly store: SplitStore;
  readonly waits: SplitWaits;
  readonly #changed = new Set<string>();
  #timer: unknown;

  constructor(
    readonly services: Services,
    readonly worktrees: SplitWorktrees,
  ) {
    this.store = new SplitStore(services.db);
    this.waits = new SplitWaits((splitId) => this.store.getSplit(splitId));
  }

  dispose(): void {
    unrefTimers.clear(this.#timer);
  }

  get now(): number {
    return this.services.clock.now();
  }

  partsOf(group: Pick<SplitGroup, 'id'>): SplitPart[] {
    return this.store.listSplits({ groupId: group.id }).sort((a, b) => a.idx - b.idx);
  }

  views(groups: readonly SplitGroup[]): SplitGroupView[] {
    return splitViews(this.store, this.services.runs, groups);
  }

  /** Announces groups, each once for all that changes within a moment: a view holds every part. */
  emit(groupIds: Iterable<string>): void {
    const isWaiting = this.#changed.size > 0;
    for (const id of groupIds) this.#changed.add(id);
    if (!isWaiting && this.#changed.size > 0) this.#timer = unrefTimers.set(() => this.#announce(), announceGapMs);
  }

  /** For a part that has ended, once its turn has too: lets its sessions go, and its context. */
  release({ agentId, id: splitId }: Pick<SplitPart, 'agentId' | 'id'>): void {
    const close = () => {
      closeThread(this.services, agentId, splitThread(splitId));
      forgetPartNotes(this.services.kv, splitId);
      forgetEnd(this.services.kv, splitId);
    };
    guarded(this.services.log, 'split sessions not released', close, { splitId });
  }

  #announce(): void {
    const groupIds = [...this.#changed];
    this.#changed.clear();
    const announce = () => {
      const groups = groupIds.flatMap((id) => this.store.getGroup(id) ?? []);
      for (const view of this.views(groups)) this.services.bus.emit('split.upserted', view);
    };
    guarded(this.services.log, 'split update not announced', announce, { groups: groupIds.length });
  }
}

/** With one query for all their parts and one for all the parts' runs. */
function splitViews(
  store: SplitStore,
  runs: Pick<RunService, 'listBySplit'>,
  groups: readonly SplitGroup[],
): SplitGroupView[] {
  if (groups.length === 0) return [];
  const parts = store.listSplits({ groupIds: groups.map(({ id }) => id) }).sort((a, b) => a.idx - b.idx);
  const runsOf = runs.listBySplit(parts.map(({ id }) => id));
  return groups.map((group) => {
    const own = parts.filter(({ groupId }) => groupId === group.id);
    const all = own.flatMap(({ id }) => runsOf.get(id) ?? []);
    const splits = own.map((part) => {
      const ofPart = runsOf.get(part.id) ?? [];
      const whole = wholeRun(ofPart);
      return { ...part, ...(whole && { run: partRun(whole) }), runs: ofPart.length };
    });
    return dropUndefined({
      ...group,
      splits,
      costUsd: sumOf(all.map(({ costUsd }) => costUsd)),
      notionalUsd: sumOf(all.map(({ notionalUsd }) => notionalUsd)),
    });
  });
}

function partRun(run: Run): PartRun {
  const { id, model, effort, engine, status, costUsd, notionalUsd, costBasis, summary, error } = run;
  const { startedAt, endedAt, inputTokens, outputTokens } = run;
  return eachField({
    id,
    model,
    effort,
    engine,
    status,
    costUsd,
    notionalUsd,
    costBasis,
    summary,
    error,
    startedAt,
    endedAt,
    inputTokens,
    outputTokens,
  });
}

/** Six decimals; nothing when there is nothing to add. */
function sumOf(amounts: readonly (number | undefined)[]): number | undefined {
  const known = amounts.filter((amount): amount is number => Number.isFinite(amount));
  return known.length > 0 ? Number(known.reduce((sum, amount) => sum + amount, 0).toFixed(6)) : undefined;
}
