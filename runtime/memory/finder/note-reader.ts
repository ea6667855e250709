import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { whyKeptAtHome } from '../../models/home/home-files.ts';
import { type AgentInTurn, homeNoteReader, readsNote } from '../../models/home/home-notes.ts';
import type { Services } from '../../services.ts';
import { noteId, notePath } from '../../storage/memory-paths.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { noteOpener } from '../colleagues/colleague-memory.ts';
import type { MemoryNote } from '../folder/note-file.ts';
import { scopeOfPath } from '../folder/scopes.ts';
import { agentPlace } from '../search/knowledge-query.ts';
import { type NoteFacts, noteFacts } from '../words/note-facts.ts';

// What an agent may find, open and read. Every search asks here before it ranks, so that nothing else takes a place or
// moves a score.

/**
 * Tells the notes that the agent may find: all but those of other agents and of chats that it is not in. In a turn for
 * colleagues, only theirs.
 */
export function noteReader(services: Services, reader: AgentInTurn): (item: KnowledgeItem) => boolean {
  const { agentId } = reader;
  const chats = new Set(agentPlace(services.db, agentId).conversations);
  const mayHear = hearsNotes(services, reader);
  return (item) => {
    if (!mayHear(item)) return false;
    // Some file systems open "Agents/…" too, which has no scope of its own.
    const isPlain = item.scope !== 'global' || !/^(agents|chats):/i.test(item.id);
    const { scope, scopeId = '' } = isPlain
      ? item
      : scopeOfPath(notePath(item.id).replace(/^\w+/, (top) => top.toLowerCase()));
    return scope === 'agent' ? scopeId === agentId : scope !== 'conversation' || chats.has(scopeId);
  };
}

export type WholeNote = KnowledgeItem & { facts: NoteFacts };

/**
 * Gives a note with what stands beside its words, and nothing when the turn may not hear of it. Whatever shows an agent a whole
 * note gets it here: one that it opens or reads, that is pinned, or that its companion reads or points at.
 */
export function wholeNotes(services: Services, reader: AgentInTurn): (item: KnowledgeItem) => WholeNote | undefined {
  const mayHear = hearsNotes(services, reader);
  const factsOf = noteFacts(services, reader);
  return (item) => (mayHear(item) ? { ...item, facts: factsOf(item) } : undefined);
}

/** The same by the path that an agent gave, with its file. */
export function wholeNoteAt(
  services: Services,
  reader: AgentInTurn,
  path: string,
): { note: Omit<MemoryNote, 'by' | 'confidence' | 'untrusted' | 'extra'>; facts: NoteFacts } | undefined {
  const note = services.knowledge.memoryRead(path);
  const item = note && services.knowledge.get(noteId(note.path));
  const whole = item && wholeNotes(services, reader)(item);
  return whole && { note, facts: whole.facts };
}

/** None that was told at home, for a model elsewhere; in a turn for colleagues, only what they may know. */
function hearsNotes(services: Services, reader: AgentInTurn): (item: KnowledgeItem) => boolean {
  const mayRead = homeNoteReader(services, reader);
  const view = colleagueView(services, reader.runId);
  const isOpen = view && noteOpener(services, view);
  return (item) => readsNote(mayRead, item) && (!isOpen || isOpen(item));
}

/** Whether the agent could read the path without asking anybody. Without an agent it is the runtime that reads. */
export function readsUnasked(services: Services, reader: AgentInTurn | undefined, path: string): boolean {
  if (reader === undefined) return true;
  const step = { ...reader, capability: 'read', path } as const;
  return services.security.check(step) === 'open' && !whyKeptAtHome(services, step);
}
