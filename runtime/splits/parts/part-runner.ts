import { errorText, OstrelError } from '../../../common/errors.ts';
import type { HeldWork } from '../../../common/records/activity.ts';
import { hasEnded, type SplitGroup, type SplitPart } from '../../../common/records/split.ts';
import type { PartRunEnd } from '../../../common/records/split-facts.ts';
import { aiSettings } from '../../../common/settings/section-readers.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import { removeHeldLines, tellHeld } from '../../turns/dispatch/tell-held.ts';
import type { NoRoute } from '../../turns/route/no-route.ts';
import { isMarked, markGroup } from '../group-marks.ts';
import { groupNote, wakeForPart, wakeOrigin } from '../origin-wakes.ts';
import type { SplitCore } from '../split-core.ts';
import type { SplitPatch } from '../split-store.ts';
import { noteEnd, type PartEnd } from './decided-end.ts';
import { mayRunAgain } from './may-run-again.ts';
import { isHeld, lacksMeans, noWorktree, waitsForPlace, whyItWaits } from './part-texts.ts';

/** Nothing announces some of what a part may wait for, such as the end of a usage limit. */
const lookAgainMs = minuteMs;

const howEnded = { failed: 'failed', stopped: 'was stopped', skipped: 'was skipped' } as const;

/** Starts parts as turns of their agent, and decides what the end of a turn means for its part. */
export class PartRunner {
  readonly folders: PartFolders;
  /** Parts whose route is being chosen, each with its agent. */
  readonly #starting = new Map<string, string>();
  /** By part, why no model can run it now. */
  readonly #held = new Map<string, NoRoute>();
  #isPumpDue = false;
  #timer: unknown;

  constructor(private readonly core: SplitCore) {
    this.folders = new PartFolders(core);
  }

  /** Looks for parts to start, once for all that this tick changes. */
  pump(): void {
    if (this.#isPumpDue) return;
    this.#isPumpDue = true;
    setImmediate(() => {
      this.#isPumpDue = false;
      guarded(this.core.services.log, 'split pump failed', () => this.#pump());
    });
  }

  dispose(): void {
    unrefTimers.clear(this.#timer);
  }

  /** Why parts of the agent wait, for whoever sees that it is not at work. */
  heldWork(agentId: string): HeldWork | undefined {
    for (const [splitId, cause] of this.#held) {
      const part = this.core.store.getSplit(splitId);
      if (part?.agentId !== agentId || part.status !== 'queued') continue;
      const taskId = this.core.store.getGroup(part.groupId)?.taskId;
      return { ...cause, taskIds: taskId ? [taskId] : [] };
    }
    return undefined;
  }

  /** Has other models do what waits there for one that the person picked. Says whether anything did. */
  letOtherModel(agentId: string, chatId: string | undefined): boolean {
    const { store, services, now } = this.core;
    const groups = [...this.#held].flatMap(([splitId, { bound }]) => {
      const group = bound?.by === 'pick' && store.getGroup(store.getSplit(splitId)?.groupId ?? '');
      return group && group.agentId === agentId && [group.conversationId, undefined].includes(chatId) ? group : [];
    });
    for (const { id } of groups) markGroup(services.kv, 'free', id, now);
    this.pump();
    return groups.length > 0;
  }

  /** After any change of a group's parts. */
  groupChanged(groupId: string): void {
    advanceGroup(this.core, groupId);
    this.core.waits.look();
    this.core.emit([groupId]);
    this.pump();
  }

  /** The part's turn has begun. */
  started(splitId: string): void {
    const { store, now } = this.core;
    const part = store.getSplit(splitId);
    if (!part) return;
    const { attempts, startedAt = now, groupId } = part;
    if (isHeld(part)) this.#tellNoMore(part);
    store.updateSplit(splitId, { status: 'running', attempts: attempts + 1, startedAt, error: undefined });
    this.core.emit([groupId]);
  }

  runEnded(splitId: string, end: PartRunEnd): void {
    const { store } = this.core;
    const part = store.getSplit(splitId);
    if (!part) return;
    const again = mayRunAgain(part, end);
    if (part.status !== 'running' || this.folders.isClosing(splitId)) this.#endedBefore(part);
    else if (again) {
      store.updateSplit(splitId, { status: 'queued', ...again });
      this.groupChanged(part.groupId);
    } else this.end(part, end);
  }

  /** The work of a part with a worktree is committed first: its origin may merge it as soon as the part has ended. */
  end(part: SplitPart, end: PartEnd): void {
    const { status } = end;
    const fallback = { done: undefined, stopped: 'Stopped.', failed: 'The part failed.' }[status];
    const change: SplitPatch = { status, error: status === 'done' ? undefined : (end.error ?? fallback) };
    if (part.worktree) {
      noteEnd(this.core.services.kv, part.id, end, this.core.now);
      this.#inBackground(() => this.#commit(part, change));
    } else this.#store(part, change);
  }

  async #commit(part: SplitPart, change: SplitPatch): Promise<void> {
    const { stat, problem } = await this.folders.close(part);
    const stored = this.core.store.getSplit(part.id);
    if (!stored || hasEnded(stored)) return;
    const branch = stored.branch && { ...stored.branch, ...(stat && { stat }) };
    const isLost = change.status === 'done' && problem !== undefined;
    const error = `Its work could not be committed on ${branch?.name ?? 'its branch'}: ${problem}`;
    this.#store(stored, { ...change, ...(isLost && { status: 'failed', error }), branch });
  }

  /** Commits what a stopped part has left in its worktree, if it ever had one. */
  closeFolder(part: SplitPart): void {
    this.#inBackground(async () => {
      const { stat } = await this.folders.close(part);
      const branch = this.core.store.getSplit(part.id)?.branch;
      if (branch && stat) this.core.store.updateSplit(part.id, { branch: { ...branch, stat } });
      this.core.emit([part.groupId]);
      this.pump();
    });
  }

  #store(part: SplitPart, change: SplitPatch): void {
    const { services, store, now } = this.core;
    // Together, or a crash between the two would leave its origin asleep until another part ends.
    services.db.tx(() => {
      const ended = store.updateSplit(part.id, { ...change, endedAt: now });
      if (ended) wakeForPart(this.core, ended);
    });
    this.core.release(part);
    this.groupChanged(part.groupId);
  }

  /** The turn of a part that was stopped while it ran. */
  #endedBefore(part: SplitPart): void {
    if (!hasEnded(part)) return;
    if (part.worktree && !this.folders.isClosing(part.id)) this.closeFolder(part);
    this.core.release(part);
    this.groupChanged(part.groupId);
  }

  #pump(): void {
    const { store, services } = this.core;
    const queued = store.listSplits({ statuses: ['queued'] });
    this.#dropHeld(queued);
    unrefTimers.clear(this.#timer);
    if (queued.length > 0) this.#timer = unrefTimers.set(() => this.pump(), lookAgainMs);
    for (const agentId of new Set(queued.map((part) => part.agentId))) {
      if (!services.dispatcher.startsParts(agentId)) continue;
      // They must not keep the others waiting.
      const own = queued.filter((part) => part.agentId === agentId);
      this.#startParts(agentId, [...own.filter((part) => !lacksMeans(part)), ...own.filter(lacksMeans)]);
    }
  }

  #startParts(agentId: string, queued: readonly SplitPart[]): void {
    const { store, services } = this.core;
    // Not the parts that are stored as running: the turn of a stopped one still works for a while.
    const lanes = services.turns.splitLanes(agentId);
    const starting = [...this.#starting.values()].filter((id) => id === agentId);
    let places = aiSettings(services.settings.get()).partsAtOnce;
    places -= lanes.length + starting.length + this.folders.openingOf(agentId);
    for (const part of queued) {
      if (this.#starting.has(part.id) || this.folders.isOpening(part.id)) continue;
      const group = store.getGroup(part.groupId);
      if (group?.status !== 'running') continue;
      if (places-- > 0) this.#inBackground(() => this.#start(group, part));
      else if (!part.error) this.#explain(part, waitsForPlace);
    }
  }

  async #start(group: SplitGroup, part: SplitPart): Promise<void> {
    const { services } = this.core;
    if (part.worktree && !this.folders.get(part.id)) return this.#openFolder(group, part);
    const start = () => services.dispatcher.startSplit({ agentId: part.agentId, splitId: part.id });
    this.#starting.set(part.id, part.agentId);
    const answer = await guardedAsync(services.log, 'split not started', start, { splitId: part.id });
    this.#starting.delete(part.id);
    if (typeof answer === 'object') this.#holdForModel(group, part, answer);
    else this.#held.delete(part.id);
  }

  /** Its agent may look as if it had nothing to do, and somebody wait for what it does. */
  #holdForModel({ id, agentId, conversationId }: SplitGroup, part: SplitPart, cause: NoRoute): void {
    const { services } = this.core;
    const isNews = this.#held.get(part.id)?.why !== cause.why;
    this.#held.set(part.id, cause);
    this.#hold(part, whyItWaits(cause));
    if (isNews) agentActivityOf(services.bus).announce();
    const isAtWork = services.turns.activity().some((turn) => turn.agentId === agentId);
    if (!isAtWork && isMarked(services.kv, 'asked', id))
      tellHeld(services, { agentId, reason: 'split', conversationId }, cause);
  }

  /** Those that were stopped wait for nothing any more. */
  #dropHeld(queued: readonly SplitPart[]): void {
    const ended = [...this.#held.keys()].filter((id) => !queued.some((part) => part.id === id));
    for (const id of ended) this.#held.delete(id);
    for (const part of ended.flatMap((id) => this.core.store.getSplit(id) ?? []))
      if (!this.heldWork(part.agentId)) this.#tellNoMore(part);
    if (ended.length > 0) agentActivityOf(this.core.services.bus).announce();
  }

  #tellNoMore({ id: splitId, agentId, groupId }: SplitPart): void {
    const { services, store } = this.core;
    const chatId = store.getGroup(groupId)?.conversationId;
    const remove = () => chatId && removeHeldLines(services, agentId, chatId);
    guarded(services.log, 'that parts were held still stands there', remove, { splitId });
  }

  async #openFolder(group: SplitGroup, part: SplitPart): Promise<void> {
    const { store } = this.core;
    const opened = await this.folders.open(group, part);
    const stored = store.getSplit(part.id);
    if (stored?.status !== 'queued') {
      if ('branch' in opened) this.closeFolder(part);
      return this.pump();
    }
    if ('branch' in opened) {
      store.updateSplit(part.id, { branch: { ...stored.branch, name: opened.branch } });
      return this.groupChanged(part.groupId);
    }
    const { problem, full } = opened;
    const error = problem.startsWith('Part #') ? problem : `Part #${part.idx} ${noWorktree}${problem}`;
    if (full) return this.#hold(part, error);
    this.#store(stored, { status: 'failed', error });
  }

  /** Its place is free for another part. It tries again by itself only later, or this would never end. */
  #hold(part: SplitPart, error: string): void {
    this.#explain(part, error);
    if (!part.error || part.error === waitsForPlace) this.pump();
  }

  /** Says of a queued part why it waits. */
  #explain(part: SplitPart, error: string): void {
    const stored = this.core.store.getSplit(part.id);
    if (stored?.status !== 'queued' || stored.error === error) return;
    this.core.store.updateSplit(part.id, { error });
    this.core.emit([part.groupId]);
  }

  #inBackground(step: () => Promise<void>): void {
    step().catch((error) => this.core.services.log.error('split worktree step failed', { error: String(error) }));
  }
}

/** The worktrees of parts that have one: open from before the part's first start until its work is committed. */
class PartFolders {
  readonly #folders = new Map<string, string>();
  /** By part, its agent. */
  readonly #opening = new Map<string, string>();
  readonly #closing = new Set<string>();

  constructor(private readonly core: SplitCore) {}

  get(splitId: string): string | undefined {
    return this.#folders.get(splitId);
  }

  isOpening(splitId: string): boolean {
    return this.#opening.has(splitId);
  }

  /** The part's work is being committed. */
  isClosing(splitId: string): boolean {
    return this.#closing.has(splitId);
  }

  openingOf(agentId: string): number {
    return [...this.#opening.values()].filter((id) => id === agentId).length;
  }

  /** Gives the part's branch, or why there is none. `full`: there is one as soon as another part's is closed. */
  async open(group: SplitGroup, part: SplitPart): Promise<{ branch: string } | { problem: string; full?: boolean }> {
    const { services, worktrees } = this.core;
    this.#opening.set(part.id, part.agentId);
    try {
      const problem = await worktrees.canIsolate(services, group.cwd ?? '');
      if (problem) return { problem };
      const { cwd, branch } = await worktrees.open(services, group, part);
      this.#folders.set(part.id, cwd);
      return { branch };
    } catch (error) {
      return { problem: errorText(error), full: error instanceof OstrelError && error.details?.full === true };
    } finally {
      this.#opening.delete(part.id);
    }
  }

  /** Gives what the part's branch changes, or why its work could not be committed. */
  async close(part: SplitPart): Promise<{ stat?: string; problem?: string }> {
    const { services, worktrees } = this.core;
    this.#closing.add(part.id);
    try {
      return await worktrees.finish(services, part);
    } catch (error) {
      const problem = errorText(error);
      services.log.warn('split worktree not finished', { splitId: part.id, error: problem });
      return { problem };
    } finally {
      this.#closing.delete(part.id);
      this.#folders.delete(part.id);
    }
  }
}

/** Queues the parts of a running group that need wait no longer, skips those that cannot run, and settles the group. */
function advanceGroup(core: SplitCore, groupId: string): void {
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
