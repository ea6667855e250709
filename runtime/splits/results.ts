import { OstrelError } from '../../common/errors.ts';
import { type SplitGroup, type SplitPart, tellingGroupStatuses } from '../../common/records/split.ts';
import { guarded } from '../../machine/log/log.ts';
import { colleaguesBehind } from '../visibility/colleague-turn.ts';
import { pickedHome } from '../visibility/words-nearby.ts';
import { isMarked, unmarkGroup } from './group-marks.ts';
import { isOpenNow } from './is-open-now.ts';
import { cancelOriginWake, hasOriginWake, isUnread } from './origin-wakes.ts';
import type { SplitCore } from './split-core.ts';
import { stepDigest } from './step-lines.ts';
import type { ShownGroup, StepDigest } from './texts/results-text.ts';
import { resultsText, toolResultsText } from './texts/results-text.ts';

const groupsLookedAt = 20;

export interface PendingResults {
  splitIds: string[];
  text: string;
  /** A person waits for what the turn makes of them. */
  isAnswer: boolean;
  /** Other parts are still at work, and what they bring back gets a turn of its own. */
  isPartial: boolean;
}

/** The turn that takes results in. */
export interface ResultsReader {
  conversationId?: string;
  runId?: string;
}

/**
 * For the input of the origin's next turn: whatever has come back and was not taken in yet. What was split in another
 * chat waits for the turn that its own wake brings there: somebody may wait for the answer, and it may be private.
 */
export function pendingResults(
  core: SplitCore,
  agentId: string,
  thread: string,
  { conversationId, runId }: ResultsReader,
): PendingResults | undefined {
  const people = runId ? colleaguesBehind(core.services, runId) : [];
  const home = runId ? pickedHome(core.services.runs.get(runId)) : undefined;
  const groups = core.store.listGroups({ agentId, thread, statuses: tellingGroupStatuses }).reverse();
  const shown = groups.flatMap((group): ShownGroup | [] => {
    if (group.conversationId !== conversationId && hasOriginWake(core, group)) return [];
    // The turn goes on with them as with its own work, so it must have no more rights than they had.
    const isForThem = colleaguesBehind(core.services, group.parentRunId).every((id) => people.includes(id));
    if (!isForThem || !isOpenNow(core.services, group, home)) return [];
    const parts = core.partsOf(group);
    const unread = parts.filter(isUnread);
    return unread.length > 0 ? { group, parts, shown: unread } : [];
  });
  if (shown.length === 0) return undefined;
  const splitIds = shown.flatMap((group) => group.shown.map(({ id }) => id));
  const isAnswer = shown.some(({ group }) => isAwaited(core, group, conversationId));
  const isPartial = shown.every(({ group }) => group.status === 'running');
  return { splitIds, isAnswer, isPartial, text: resultsText(core.services, shown, digestOf(core)) };
}

/** Whether somebody in this chat waits for what the turn that takes in the group's last results makes of them. */
export function isAwaited({ services: { kv } }: SplitCore, group: SplitGroup, conversationId?: string): boolean {
  return group.status === 'settled' && group.conversationId === conversationId && isMarked(kv, 'asked', group.id);
}

export function awaitedResults(core: SplitCore, group: SplitGroup, awaited: readonly SplitPart[]): string {
  return resultsText(core.services, [{ group, parts: core.partsOf(group), shown: awaited }], digestOf(core));
}

/** The group that an agent asks about, with the text that answers it. */
export function readResults(
  core: SplitCore,
  agentId: string,
  { groupId, idx, thread }: { groupId?: string; idx?: number; thread?: string },
): { text: string; group?: SplitGroup } {
  const isOpen = (one: SplitGroup) => isOpenNow(core.services, one);
  const newest = (of?: string) => core.store.listGroups({ agentId, thread: of, limit: groupsLookedAt }).find(isOpen);
  const named = groupId ? core.store.getGroup(groupId) : (thread && newest(thread)) || newest();
  const group = named && isOpen(named) ? named : undefined;
  if (groupId && !group) throw new OstrelError('not_found', `I have no split group ${groupId}.`);
  if (!group) return { text: 'I have no split results yet.' };
  if (group.agentId !== agentId) {
    throw new OstrelError('forbidden', `Split group ${groupId} belongs to another agent.`);
  }
  const parts = core.partsOf(group);
  if (idx !== undefined && !parts.some((part) => part.idx === idx)) {
    throw new OstrelError('not_found', `Split group ${group.id} has no part #${idx}.`);
  }
  return { group, text: toolResultsText(core.services, group, parts, idx) };
}

/** The origin has taken these results in. A group that has no others left is over. */
export function markGathered(core: SplitCore, runId: string, splitIds: readonly string[]): void {
  const { store, services, now } = core;
  const groupIds = new Set<string>();
  services.db.tx(() => {
    for (const id of splitIds) {
      const part = store.getSplit(id);
      if (!part || !isUnread(part)) continue;
      store.updateSplit(id, { gatheredAt: now });
      groupIds.add(part.groupId);
    }
    for (const id of groupIds) endIfGathered(core, id);
  });
  if (groupIds.size === 0) return;
  services.log.info('split results gathered', { runId, parts: splitIds.length });
  core.emit(groupIds);
}

function endIfGathered(core: SplitCore, groupId: string): void {
  const group = core.store.getGroup(groupId);
  const parts = group ? core.partsOf(group) : [];
  if (!group || parts.some(isUnread)) return;
  cancelOriginWake(core, group);
  if (group.status !== 'settled') return;
  core.store.updateGroup(groupId, { status: 'gathered', gatheredAt: core.now });
  unmarkGroup(core.services.kv, 'asked', groupId);
}

export function digestOf({ services }: SplitCore): StepDigest {
  return ({ id }, budget) => {
    const digest = () => stepDigest(services, services.runs.listBySplit([id]).get(id) ?? [], budget);
    return guarded(services.log, "a part's digest unavailable", digest, { splitId: id }) ?? '';
  };
}
