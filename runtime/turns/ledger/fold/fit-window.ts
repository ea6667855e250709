import { humanId } from '../../../../common/ids.ts';
import { chatLinesToHide } from '../../../engines/window/chat-lines-to-hide.ts';
import { oldestToHide, oldestWorkReason } from '../../../engines/window/oldest-to-hide.ts';
import type { PlanEntry } from '../../../engines/window/window-item.ts';
import { windowPlan } from '../../../engines/window/window-plan.ts';
import type { Services } from '../../../services.ts';
import { ledLine } from '../../../visibility/partner.ts';
import { isLive, refTarget } from '../context-item.ts';
import { shownTokens } from '../history/as-shown.ts';
import type { Mark } from '../item-marks.ts';
import type { Entry } from '../read-entry.ts';
import type { ThreadStore } from '../thread-store.ts';

/**
 * So much of the room is for what people said before the newest work: their limits and refusals hold on. With more, a thread
 * of large outputs stays above its aim, and each turn pays for that.
 */
const saidShare = 0.125;
const none: ReadonlySet<string> = new Set();

/**
 * Folds a thread until it takes at most `room` tokens, the least missed things first. It aims at half of that: each
 * fold costs the provider's cache, so the next one should be many turns away.
 */
export function fitWindow(services: Services, store: ThreadStore, runId: string, room: number): void {
  const fold = new WindowFold(services, store);
  const { pinned } = fold;
  const newestRun = fold.entries.findLast((entry) => entry.runId !== runId)?.runId ?? runId;
  const runs = new Set([runId, newestRun]);
  const isFinished = ({ runId = '', itemId }: Entry) => !runs.has(runId) && !pinned.has(itemId);
  const said = saidByPeople(services, fold.entries, isFinished, room * saidShare);
  const isOlder = (entry: Entry) => isFinished(entry) && !said.has(entry.itemId);
  const aim = room / 2;

  fold.follow(windowPlan(fold.entries, { pinned, runs }));
  const needed = new Set(fold.entries.filter((entry) => !isOlder(entry)).map(({ itemId }) => itemId));
  const lines = fold.entries.filter(({ kind }) => kind === 'message' || kind === 'assistant');
  fold.follow(chatLinesToHide(lines, needed));
  const work = fold.entries.filter((entry) => entry.kind !== 'assistant' && entry.kind !== 'checkpoint');
  const sized = work.map((entry) => ({ ...entry, tokens: shownTokens([entry]) }));
  fold.hide(oldestToHide(sized, fold.tokens() - aim, { pinned: needed, newestRun }));
  fold.hideOldest(aim, isOlder);

  if (fold.tokens() <= room) return;
  fold.follow(windowPlan(fold.entries, { pinned, runs: new Set() }));
  // The newest words give way as a whole before all that was said earlier: they may be a paste that no window holds.
  const short = saidByPeople(services, fold.entries, () => true, room * saidShare);
  for (const kept of [said, short, none])
    fold.hideOldest(room, ({ itemId }) => !pinned.has(itemId) && !kept.has(itemId));
  // What was to stay for good gives way too, or the agent could never work again.
  fold.hideOldest(room, () => true, 'fold');
}

/**
 * The newest lines of people, each with the answer before it: a "No" says nothing without its question. First come those of
 * whoever leads the company. What is planned comes again by itself.
 */
function saidByPeople(
  { chats, db }: Services,
  entries: readonly Entry[],
  takesRoom: (entry: Entry) => boolean,
  room: number,
): Set<string> {
  const lines = entries.filter(({ kind }) => kind === 'message' || kind === 'assistant');
  const byPeople = lines.flatMap((line, index) => {
    const message = chats.message(refTarget(line, 'msg') ?? '');
    if (message?.authorKind !== 'human' || message.meta.scheduleId) return [];
    const before = lines[index - 1];
    const isLeaders = message.authorId === humanId || ledLine(db, message);
    return { isLeaders, both: before?.kind === 'assistant' ? [before, line] : [line] };
  });
  const said = new Set<string>();
  let left = room;
  const tokensOf = (some: Entry[]) => shownTokens(some.filter(takesRoom));
  for (const { both } of byPeople.reverse().sort((a, b) => Number(b.isLeaders) - Number(a.isLeaders))) {
    const kept = [both, both.slice(-1)].find((some) => tokensOf(some) <= left) ?? [];
    left -= tokensOf(kept);
    for (const { itemId } of kept) said.add(itemId);
  }
  return said;
}

class WindowFold {
  entries: Entry[];
  readonly pinned: Set<string>;

  constructor(
    private readonly services: Services,
    private readonly store: ThreadStore,
  ) {
    const nextTurn = store.head().turns + 1;
    this.entries = services.ledger.entries(store.agentId, store.thread).filter((entry) => !isLive(entry));
    const pinned = this.entries.filter(({ pinnedUntil = 0 }) => pinnedUntil >= nextTurn);
    this.pinned = new Set(pinned.map(({ itemId }) => itemId));
  }

  tokens(): number {
    return shownTokens(this.entries);
  }

  follow(plan: PlanEntry[]): void {
    this.#mark(
      plan.map(({ itemId, state, text, reason }) => ({ itemId, state, condensed: text, reason, by: 'window' })),
    );
  }

  hide(ids: string[], by: Mark['by'] = 'window'): void {
    this.#mark(ids.map((itemId) => ({ itemId, state: 'hidden', reason: oldestWorkReason, by })));
  }

  hideOldest(limit: number, mayGo: (entry: Entry) => boolean, by?: Mark['by']): void {
    let over = this.tokens() - limit;
    const ids: string[] = [];
    for (const entry of this.entries.filter(mayGo)) {
      if (over <= 0) break;
      ids.push(entry.itemId);
      over -= shownTokens([entry]);
    }
    this.hide(ids, by);
  }

  #mark(marks: Mark[]): void {
    const changed = this.services.ledger.mark(this.store.agentId, this.store.thread, marks);
    const byId = new Map(changed.map((item) => [item.itemId, item]));
    this.entries = this.entries
      .map((entry) => ({ ...entry, ...byId.get(entry.itemId) }))
      .filter(({ state }) => state !== 'hidden');
  }
}
