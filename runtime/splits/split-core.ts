import type { SplitGroup, SplitGroupView, SplitPart } from '../../common/records/split.ts';
import { splitThread } from '../../common/threads.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { closeThread } from '../turns/sessions/close-thread.ts';
import { forgetPartNotes } from './parts/part-notes.ts';
import { SplitStore } from './split-store.ts';
import { splitViews } from './split-views.ts';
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
