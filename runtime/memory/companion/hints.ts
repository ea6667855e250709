import { toJson } from '../../../common/columns.ts';
import { joined } from '../../../common/text/wording.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { localDate } from '../../../common/time/local-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { wholeNotes } from '../finder/note-reader.ts';
import { newestFactsFirst } from '../words/dated-facts.ts';
import { saidAt } from '../words/said-by.ts';
import { headed, shownText } from './texts.ts';

// The pointers of an agent's coming turn ("now"), and those that came too late for one and wait for the "next".

const namespace = 'subconscious_hints';

export const maxHints = 6;

export interface SubconsciousHint {
  /** The key of the entry that it points at. */
  id: string;
  /** What the entry changes in the turn. */
  line: string;
  /** How the agent opens the entry. */
  open: string;
  /** Of a note: the version that the line is about. */
  version?: number;
}

type Store = Pick<Services, 'kv' | 'clock'>;
type Slot = 'now' | 'next';

export function storedHints({ kv, clock }: Store, agentId: string, thread: string, slot: Slot): SubconsciousHint[] {
  const list = kv.get<{ hints: SubconsciousHint[]; at: number }>(namespace, `${agentId}:${thread}:${slot}`);
  return list && Array.isArray(list.hints) && Math.abs(clock.now() - list.at) <= dayMs ? list.hints : [];
}

/** Of two with one id, the first keeps its place and the later its words. */
function mergeHints(...lists: SubconsciousHint[][]): SubconsciousHint[] {
  return [...new Map(lists.flat().map((hint) => [hint.id, hint])).values()].slice(0, maxHints);
}

/** Makes the pointers of the coming turn from the new ones and those that waited, and gives them. */
export function promoteHints(store: Store, agentId: string, thread: string, fresh: SubconsciousHint[]) {
  const hints = mergeHints(fresh, storedHints(store, agentId, thread, 'next'));
  saveHints(store, `${agentId}:${thread}:next`, []);
  saveHints(store, `${agentId}:${thread}:now`, hints);
  return hints;
}

export function deferHints(store: Store, agentId: string, thread: string, late: SubconsciousHint[]): void {
  if (late.length > 0)
    saveHints(store, `${agentId}:${thread}:next`, mergeHints(storedHints(store, agentId, thread, 'next'), late));
}

export function forgetHints({ kv }: Store, test: (text: string) => boolean): void {
  for (const { key, value } of kv.list(namespace)) if (test(toJson(value))) kv.delete(namespace, key);
}

/** `runId`: the turn that gets them. */
export function fromMyMemorySection(services: Services, agentId: string, thread: string, runId?: string): string {
  const hints = storedHints(services, agentId, thread, 'now').slice(0, maxHints);
  const whole = wholeNotes(services, { agentId, runId });
  return headed('## From my memory', hints.flatMap((hint) => hintLine(services, hint, whole) ?? []).join('\n'));
}

/** A note may have changed since the companion looked: then its own words stand for the pointer's. */
function hintLine(
  services: Services,
  { id, line, open, version }: SubconsciousHint,
  whole: ReturnType<typeof wholeNotes>,
): string | undefined {
  if (version === undefined) return `- ${line} (${open})`;
  const found = services.knowledge.get(id);
  const note = found && whole(found);
  if (!note || note.expiredAt !== undefined) return undefined;
  const words =
    note.recordedAt === version ? line : shownText(services, `${note.title}: ${newestFactsFirst(note.body)}`, 400);
  const day = localDate(saidAt(note), personZone(services));
  return `- ${words} (${joined(', ', [day, ...note.facts, open])})`;
}

function saveHints({ kv, clock }: Store, key: string, hints: SubconsciousHint[]): void {
  if (hints.length > 0) kv.set(namespace, key, { hints, at: clock.now() }, clock.now());
  else kv.delete(namespace, key);
}
