import { eachField } from '../../common/columns.ts';
import { throwNotFound } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import { textPortion } from '../../common/portion.ts';
import type { HeldWork } from '../../common/records/activity.ts';
import type { Run } from '../../common/records/run.ts';
import {
  activeGroupStatuses,
  bringsResults,
  hasEnded,
  type SplitBranch,
  type SplitFork,
  type SplitGroup,
  type SplitGroupView,
  type SplitPart,
  type SplitPartView,
  workingGroupStatuses,
} from '../../common/records/split.ts';
import type { PartNote, PartRunEnd, SplitFacts } from '../../common/records/split-facts.ts';
import { splitIdOf } from '../../common/threads.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import type { Wake } from '../tasks/wakes/wake.ts';
import { longestCallMs } from '../turns/run/brakes.ts';
import { openThreadsOfParts } from '../turns/sessions/close-thread.ts';
import { markGroup } from './group-marks.ts';
import { storeCall } from './making/create-group.ts';
import { type PartChanges, tunedFields } from './making/tune-part.ts';
import { endOriginTurn, type OriginEnd, startGroup } from './origin-turns.ts';
import { groupIdOfWake, hasOriginWake, isUnread, notesBlock, wakeForUnread } from './origin-wakes.ts';
import { notedEnd, type PartEnd } from './parts/decided-end.ts';
import { endParts, type PartsPlace, pauseParts } from './parts/end-parts.ts';
import { isCutAgainAndAgain } from './parts/may-run-again.ts';
import { factsOf } from './parts/part-facts.ts';
import { keepPartNote, notesFor } from './parts/part-notes.ts';
import { PartRunner } from './parts/part-runner.ts';
import { cutByCrash, startNote } from './parts/part-texts.ts';
import { stopParts } from './parts/stop-parts.ts';
import { homeOfGroup } from './picked-model.ts';
import {
  awaitedResults,
  isAwaited,
  markGathered,
  type PendingResults,
  pendingResults,
  type ResultsReader,
  readResults,
} from './results.ts';
import { sendResultsAlong } from './results-along.ts';
import type { ActiveGroup, SplitCall, SplitCaller, SplitQuery, SplitTarget, SplitWait } from './split-call.ts';
import { SplitCore } from './split-core.ts';
import { splitLimits } from './split-limits.ts';
import type { SplitPatch } from './split-store.ts';
import type { WaitEnd } from './split-waits.ts';
import type { SplitWorktrees } from './split-worktrees.ts';
import { openingNotes } from './texts/opening-notes.ts';
import { SplitRelay } from './texts/split-relay.ts';

/** How long a call may wait for its parts: a little less than a call may last at all. */
const longestWaitMs = longestCallMs - minuteMs;

const defaultLimit = 50;
const maxLimit = 200;
const cutTooOften = 'The app stopped while this part ran, too many times; it does not run again.';

interface ReadResults {
  splitIds: Set<string>;
  /** The chats in which somebody waits for what the run makes of them. */
  awaitedIn: Set<string>;
}

/** An agent's work in parts that run side by side, as turns of the same agent, and come back into the turn that split. */
export class SplitService {
  readonly #core: SplitCore;
  readonly #runner: PartRunner;
  readonly #relay: SplitRelay;
  /** By run: what it has seen in its calls. It counts as taken in when the run ends well. */
  readonly #read = new Map<string, ReadResults>();

  constructor(services: Services, worktrees: SplitWorktrees) {
    this.#core = new SplitCore(services, worktrees);
    this.#runner = new PartRunner(this.#core);
    this.#relay = new SplitRelay(services);
  }

  start(): void {
    this.#core.services.bus.on('run.item', (item) => this.#relay.onItem(item));
    this.#core.services.bus.on('work.state', ({ stopped }) => {
      const stop = () => stopped && this.stop({}, humanId, 'Stopped: the person stopped all agent work.');
      guarded(this.#core.services.log, 'splits not stopped', stop);
    });
  }

  dispose(): void {
    this.#runner.dispose();
    this.#core.dispose();
    this.#relay.dispose();
  }

  /** At start-up, before any turn. `cutRunIds`: the runs that the end of the earlier process cut off. */
  reconcile(cutRunIds: readonly string[], stoppedRunIds: readonly string[] = []): void {
    reconcileSplits(this.#core, this.#runner, cutRunIds, stoppedRunIds);
  }

  /** Looks for parts to start. The dispatcher asks for it whenever a turn may start that could not before. */
  pump(): void {
    this.#runner.pump();
  }

  // For the turn that splits

  /** Without `wait` the parts start when the calling turn ends. */
  create(caller: SplitCaller, call: SplitCall): SplitGroupView {
    const { services, store } = this.#core;
    const group = storeCall(services, store, caller, call);
    if (group.status === 'running') this.#runner.groupChanged(group.id);
    else if (call.wait) startGroup(this.#core, this.#runner, group);
    else this.#core.emit([group.id]);
    const [view] = this.list({ groupId: group.id });
    return view ?? throwNotFound('Split group', { groupId: group.id });
  }

  /** Holds the origin's call until its parts have ended. */
  async waitFor({
    agentId,
    runId,
    splitIds,
    signal,
    limit = longestWaitMs,
  }: SplitWait): Promise<{ ended: WaitEnd; text: string }> {
    const { services, store, waits } = this.#core;
    // Whoever writes now is read only once the call is over, and the parts may take an hour.
    void services.turns.nextWords(agentId, runId).then(() => this.endWait(runId));
    const { ended, notes } = await waits.hold(runId, splitIds, signal, Math.min(limit, longestWaitMs));
    const awaited = splitIds.flatMap((id) => store.getSplit(id) ?? []).sort((a, b) => a.idx - b.idx);
    const group = store.getGroup(awaited[0]?.groupId ?? '');
    if (!group) return { ended, text: 'The parts I waited for are gone.' };
    if (ended === 'stopped') wakeForUnread(this.#core, group, notes);
    else this.#sawResults(runId, group, awaited);
    const stillWorks = !this.#core.partsOf(group).every(hasEnded);
    const back = awaited.filter(hasEnded);
    const text = [
      back.length > 0
        ? awaitedResults(this.#core, group, back)
        : 'My wait is over, and none of these parts has ended yet.',
      notesBlock(notes),
      stillWorks && 'My parts that still work come back to me on their own as soon as they end.',
    ];
    return { ended, text: text.filter(Boolean).join('\n') };
  }

  /** The waiting call of this run ends, because there is something new to read. */
  endWait(runId: string): void {
    this.#core.waits.end(runId, 'early');
  }

  isWaiting(runId: string): boolean {
    return this.#core.waits.isWaiting(runId);
  }

  waitingForSplit(splitId: string): boolean {
    return this.#core.waits.waitingFor(splitId);
  }

  /** A part's word to its origin; false when the origin does not wait for it. */
  tellWaiting(splitId: string, text: string): boolean {
    return this.#core.waits.note(splitId, text);
  }

  /** What has come back for the next turn of this thread to read, if that is about this chat. */
  pendingResults(agentId: string, thread: string, reader: ResultsReader = {}): PendingResults | undefined {
    return pendingResults(this.#core, agentId, thread, reader);
  }

  /** With the end of a turn that came through: it was given the results of these, and may have read others in its calls. */
  markGathered(runId: string, splitIds: readonly string[]): void {
    markGathered(this.#core, runId, [...splitIds, ...(this.#read.get(runId)?.splitIds ?? [])]);
  }

  results(
    agentId: string,
    {
      runId,
      offset = 0,
      ...which
    }: { groupId?: string; idx?: number; thread?: string; runId?: string; offset?: number },
  ): string {
    const { text, group } = readResults(this.#core, agentId, which);
    if (group && text.length - offset > splitLimits.readChars) {
      const { id: groupId } = group;
      const call = (next: number) =>
        `agents.split_results ${JSON.stringify({ groupId, idx: which.idx, offset: next })}`;
      // What it has not read to the end comes to it by itself, too.
      return textPortion(
        text,
        splitLimits.readChars,
        (left, next) => `${left} characters are left: ${call(next)} goes on`,
        offset,
      );
    }
    const shown = group ? this.#core.partsOf(group).filter(({ idx }) => idx === (which.idx ?? idx)) : [];
    if (runId && group && bringsResults(group)) this.#sawResults(runId, group, shown);
    return text.slice(offset) || `(All ${text.length} characters were read.)`;
  }

  /** Whether the run has seen in a call what somebody in this chat waits for. */
  hasReadAnswer(runId: string, conversationId: string): boolean {
    return this.#read.get(runId)?.awaitedIn.has(conversationId) ?? false;
  }

  /**
   * At the end of every turn that is no part's, and as soon as the person stops one. `askedIn`: when a person waits for it, this
   * run and those before it that were cut off, which may have split the work.
   */
  afterParentTurn(runId: string, how: OriginEnd, askedIn: readonly string[] = []): void {
    this.#read.delete(runId);
    endOriginTurn(this.#core, this.#runner, runId, how);
    const { store, services, now } = this.#core;
    const left = askedIn.flatMap((id) => store.listGroups({ parentRunId: id, statuses: activeGroupStatuses }));
    for (const { id } of left) markGroup(services.kv, 'asked', id, now);
  }

  // For a model that the person picked

  /** The model at home for whose words alone the results are that the wake tells of. */
  homeOfResults(wake: Pick<Wake, 'coalesceKey'>): string | undefined {
    const group = this.#core.store.getGroup(groupIdOfWake(wake) ?? '');
    return group && homeOfGroup(this.#core.services, group);
  }

  letResultsLeaveHome(wake: Pick<Wake, 'coalesceKey'>): void {
    const groupId = groupIdOfWake(wake);
    if (groupId) markGroup(this.#core.services.kv, 'free', groupId, this.#core.now);
  }

  /** Has other models do what waits in the chat for one that the person picked. Says whether anything did. */
  letOtherModel(agentId: string, chatId: string | undefined): boolean {
    return this.#runner.letOtherModel(agentId, chatId);
  }

  // For the turn of a part

  /** Nothing while the part may not run. */
  turnFor(splitId: string): SplitFacts | undefined {
    const { store, services } = this.#core;
    const part = store.getSplit(splitId);
    const group = part && store.getGroup(part.groupId);
    const folder = this.#runner.folders.get(splitId);
    const mayRun = (part?.status === 'queued' || part?.status === 'running') && group?.status === 'running';
    return mayRun && (folder || !part.worktree) ? factsOf(services, group, part, folder) : undefined;
  }

  inputFor(splitId: string): PartNote[] {
    const { store, services, now } = this.#core;
    const part = store.getSplit(splitId);
    const group = part && store.getGroup(part.groupId);
    if (!group) return [];
    const note = startNote(part);
    const others = part.after.length > 0 ? this.#core.partsOf(group) : [];
    return [
      ...openingNotes(services, group, part, others),
      ...notesFor(services.kv, splitId),
      ...(note ? [{ text: note, at: now }] : []),
    ];
  }

  onSplitRunStart(splitId: string): void {
    this.#runner.started(splitId);
  }

  onSplitRunEnd(splitId: string, end: PartRunEnd): void {
    this.#runner.runEnded(splitId, end);
  }

  /** For a part that has not started; else false. */
  noteFor(splitId: string, text: string): boolean {
    const { store, services, now } = this.#core;
    const status = store.getSplit(splitId)?.status;
    if (status !== 'pending' && status !== 'queued') return false;
    keepPartNote(services.kv, splitId, { text, at: now });
    return true;
  }

  /** Nothing when the part has ended. */
  tune(splitId: string, changes: PartChanges): SplitPart | undefined {
    const { store, services } = this.#core;
    const part = store.getSplit(splitId);
    if (!part || hasEnded(part)) return undefined;
    return this.#change(part, tunedFields(services, part, changes));
  }

  markBranch(splitId: string, branch: SplitBranch): void {
    const part = this.#core.store.getSplit(splitId);
    if (part) this.#change(part, { branch: { ...part.branch, ...branch } });
  }

  markFork(splitId: string, fork: SplitFork): void {
    const part = this.#core.store.getSplit(splitId);
    if (part) this.#change(part, { fork });
  }

  // For everybody

  /** Nothing while no part of the agent waits for a model. */
  heldWork(agentId: string): HeldWork | undefined {
    return this.#runner.heldWork(agentId);
  }

  /** `by`: an agent's id, or the person's. Gives the number of parts it stopped. */
  stop(target: SplitTarget, by: string, why?: string): number {
    return stopParts(this.#core, this.#runner, target, by, why);
  }

  /** Their agent or chat is gone. */
  end(place: PartsPlace, why: string): void {
    endParts(this.#core, this.#runner, place, why);
  }

  /** Until it works again. */
  pause(agentId: string, why: string): void {
    pauseParts(this.#core, this.#runner, agentId, why);
  }

  /** After the agent's last turn here. */
  leave(agentId: string): void {
    sendResultsAlong(this.#core, agentId);
  }

  list(query: SplitQuery): SplitGroupView[] {
    return listGroups(this.#core, query);
  }

  get(splitId: string): { split: SplitPartView; group: SplitGroupView } | undefined {
    const [group] = this.list({ groupId: this.#core.store.getSplit(splitId)?.groupId ?? ' ' });
    const split = group?.splits.find(({ id }) => id === splitId);
    return split && group && { split, group };
  }

  activeOn(agentId: string, thread: string, limit?: number): ActiveGroup[] {
    return activeGroups(this.#core, agentId, thread, limit);
  }

  #sawResults(runId: string, group: SplitGroup, parts: readonly SplitPart[]): void {
    const seen = this.#read.get(runId) ?? { splitIds: new Set(), awaitedIn: new Set() };
    this.#read.set(runId, seen);
    const unread = parts.filter(isUnread);
    for (const { id } of unread) seen.splitIds.add(id);
    const { conversationId } = group;
    if (unread.length > 0 && conversationId && isAwaited(this.#core, group, conversationId))
      seen.awaitedIn.add(conversationId);
  }

  #change(part: SplitPart, patch: SplitPatch): SplitPart | undefined {
    const changed = this.#core.store.updateSplit(part.id, patch);
    this.#core.emit([part.groupId]);
    return changed;
  }
}

/** Before any turn: puts right what an earlier process left half done. `stoppedRunIds`: of its runs, those that don't go on. */
function reconcileSplits(
  core: SplitCore,
  runner: PartRunner,
  cutRunIds: readonly string[],
  stoppedRunIds: readonly string[],
): void {
  const { services, store } = core;
  const counts = { requeued: 0, finished: 0, failed: 0, started: 0, stopped: 0 };
  for (const part of store.listSplits({ statuses: ['running'] })) counts[resume(core, runner, part, stoppedRunIds)]++;
  for (const group of store.listGroups({ statuses: activeGroupStatuses })) {
    if (group.status === 'pending' && services.runs.get(group.parentRunId)) {
      startGroup(core, runner, group);
      counts.started++;
    } else if (group.status === 'pending') {
      const reason = 'Not started: the turn that split is gone.';
      counts.stopped += stopParts(core, runner, { groupId: group.id }, humanId, reason);
    } else {
      runner.groupChanged(group.id);
      // A call that waited for its parts has kept them from waking their origin, and is gone. Other results without a
      // wake are those of a turn that the person stopped.
      if (cutRunIds.includes(group.parentRunId) && !hasOriginWake(core, group)) wakeForUnread(core, group);
    }
  }
  for (const { agentId, thread } of openThreadsOfParts(services.db)) {
    const part = store.getSplit(splitIdOf(thread));
    if (!part || hasEnded(part)) core.release({ agentId, id: splitIdOf(thread) });
  }
  if (Object.values(counts).some((count) => count > 0)) services.log.info('splits reconciled', counts);
  const sweep = () => core.worktrees.sweep(services);
  void guardedAsync(services.log, 'split worktrees not swept', sweep);
}

function resume(
  core: SplitCore,
  runner: PartRunner,
  part: SplitPart,
  stoppedRunIds: readonly string[],
): 'requeued' | 'finished' | 'failed' | 'stopped' {
  const runs = core.services.runs.listBySplit([part.id]).get(part.id) ?? [];
  const end = notedEnd(core.services.kv, part.id) ?? endOf(runs, stoppedRunIds);
  if (end) {
    runner.end(part, end);
    return end.status === 'done' ? 'finished' : end.status;
  }
  core.store.updateSplit(part.id, { status: 'queued', attempts: Math.max(0, part.attempts - 1), error: cutByCrash });
  return 'requeued';
}

/** What its last turn would have reported; nothing for a part that is to run again. */
function endOf(runs: readonly Run[], stoppedRunIds: readonly string[]): PartEnd | undefined {
  const last = runs.at(-1);
  if (last && stoppedRunIds.includes(last.id)) return { status: 'stopped' };
  if (last?.status === 'done') return { status: 'done' };
  return isCutAgainAndAgain(runs) ? { status: 'failed', error: cutTooOften } : undefined;
}

/** Newest first. A named group is given only when it matches the rest of the query. */
function listGroups(core: SplitCore, query: SplitQuery): SplitGroupView[] {
  const { groupId, active, limit = defaultLimit, skip, agentId, parentRunId, conversationId } = query;
  const statuses = active ? activeGroupStatuses : undefined;
  const named = groupId ? core.store.getGroup(groupId) : undefined;
  const matches = (group: SplitGroup) =>
    group.agentId === (agentId ?? group.agentId) &&
    group.parentRunId === (parentRunId ?? group.parentRunId) &&
    group.conversationId === (conversationId ?? group.conversationId) &&
    (statuses ?? [group.status]).some((status) => status === group.status);
  if (groupId) return core.views(named && !skip && matches(named) ? [named] : []);
  const filter = { agentId, parentRunId, conversationId, statuses, limit: Math.min(maxLimit, limit), skip };
  return core.views(core.store.listGroups(filter));
}

/** The agent's groups at work, newest first, those of the thread before the others. */
function activeGroups(
  core: SplitCore,
  agentId: string,
  thread: string,
  limit: number = splitLimits.activeGroupsPerAgent,
): ActiveGroup[] {
  const groups = core.store.listGroups({ agentId, statuses: workingGroupStatuses });
  const own = groups.filter((group) => group.thread === thread);
  return [...own, ...groups.filter((group) => !own.includes(group))]
    .slice(0, limit)
    .map((group) => inNumbers(core, group));
}

function inNumbers(core: SplitCore, group: SplitGroup): ActiveGroup {
  const { id, parentRunId, goal, thread, conversationId, parts } = group;
  const statuses = core.partsOf(group).map(({ status }) => status);
  const count = (...wanted: typeof statuses) => statuses.filter((status) => wanted.includes(status)).length;
  return eachField({
    id,
    parentRunId,
    goal,
    thread,
    conversationId,
    parts,
    status: group.status === 'pending' ? 'pending' : 'running',
    done: count('done'),
    running: count('running'),
    waiting: count('pending', 'queued'),
    ended: count('failed', 'stopped', 'skipped'),
  });
}
