import {
  bringsResults,
  hasEnded,
  type SplitGroup,
  type SplitPart,
  type SplitPartStatus,
} from '../../common/records/split.ts';
import { cutText } from '../../common/text/cut-text.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Wake } from '../tasks/wakes/wake.ts';
import { wordsOfTurn } from '../turns/input/words-of.ts';
import { fullOrigin } from './full-origin.ts';
import type { SplitCore } from './split-core.ts';

const noteChars = 6000;
const keyStart = 'splits:';
const wayBack = 'are in this turn\'s input under "Split results": I merge them.';

/** All wakes of one group become one. */
function keyOf({ id }: SplitGroup): string {
  return keyStart + id;
}

/** The group whose results a wake tells of. */
export function groupIdOfWake({ coalesceKey = '' }: Pick<Wake, 'coalesceKey'>): string | undefined {
  return coalesceKey.startsWith(keyStart) ? coalesceKey.slice(keyStart.length) : undefined;
}

export function wakeOrigin({ services }: SplitCore, group: SplitGroup, note: string): void {
  const { agentId, conversationId, taskId } = group;
  const about = { agentId, conversationId, taskId, origin: fullOrigin(services, group) };
  const wokenBy = wordsOfTurn(services, group.parentRunId);
  services.wakes.wake({ ...about, reason: 'child', note, coalesceKey: keyOf(group), wokenBy });
}

export function hasOriginWake({ services }: SplitCore, group: SplitGroup): boolean {
  return services.wakes.hasKey(group.agentId, keyOf(group));
}

export function cancelOriginWake({ services }: SplitCore, group: SplitGroup): void {
  const cancel = () => services.wakes.cancelKey(group.agentId, keyOf(group));
  guarded(services.log, "a group's wake was not cancelled", cancel, { groupId: group.id });
}

/** A part has come back, and its origin does not wait for it in a call. */
export function wakeForPart(core: SplitCore, part: SplitPart): void {
  const { store, waits, services } = core;
  const group = store.getGroup(part.groupId);
  if (group?.status !== 'running' || !hasEnded(part) || waits.waitingFor(part.id)) return;
  const title = cutText(part.title, 80);
  const note = `My part #${part.idx} "${title}" (of "${cutText(group.goal, 120)}") ended (${part.status}). What it did and its last words ${wayBack}`;
  const failure = "a part's return did not wake its origin; its group's end will";
  guarded(services.log, failure, () => wakeOrigin(core, group, note), { splitId: part.id });
}

/** After the origin's turn was stopped or failed: what has come back must reach a later one. */
export function wakeForUnread(core: SplitCore, group: SplitGroup, notes: readonly string[] = []): void {
  if (!bringsResults(group)) return;
  const unread = core.partsOf(group).filter((part) => isUnread(part) && !core.waits.waitingFor(part.id));
  if (unread.length === 0) return;
  wakeOrigin(core, group, [groupNote(group, unread), notesBlock(notes)].filter(Boolean).join('\n'));
}

export function isUnread(part: SplitPart): boolean {
  return hasEnded(part) && part.gatheredAt === undefined;
}

export function groupNote(group: SplitGroup, parts: readonly SplitPart[]): string {
  return `${partsWords(group, parts)} ended (${countsWords(parts)}). What they did and their last words ${wayBack}`;
}

export function pausedNote(group: SplitGroup, parts: readonly SplitPart[]): string {
  const results = `agents.split_results {"groupId":"${group.id}"} shows what they brought back`;
  return `${partsWords(group, parts)} stopped when I was paused (${countsWords(parts)}). I work again: ${results}, and I see to what is still open.`;
}

function partsWords({ goal }: SplitGroup, { length }: readonly SplitPart[]): string {
  return `My ${length === 1 ? 'part' : `${length} parts`} for "${cutText(goal, 120)}"`;
}

function countsWords(parts: readonly SplitPart[]): string {
  const counts = new Map<SplitPartStatus, number>();
  for (const { status } of parts) counts.set(status, (counts.get(status) ?? 0) + 1);
  return [...counts].map(([status, count]) => `${count} ${status}`).join(', ');
}

/** The newest notes that fit, in the order in which they came. */
export function notesBlock(notes: readonly string[]): string {
  if (notes.length === 0) return '';
  const lines = notes.map((note) => `- ${note.trim()}`);
  let from = lines.length;
  for (let room = noteChars; from > 0; from--) {
    room -= (lines[from - 1]?.length ?? 0) + 1;
    if (room < 0) break;
  }
  const shown = from > 0 ? [`- … ${from} earlier notes`, ...lines.slice(from)] : lines;
  return ['What my parts told me while I waited:', ...shown].join('\n');
}
