import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { whyKeptAtHome } from '../../models/home/home-files.ts';
import { type AgentInTurn, homeNoteReader, readsNote } from '../../models/home/home-notes.ts';
import type { Services } from '../../services.ts';
import { notePath } from '../../storage/memory-paths.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { noteOpener } from '../colleagues/colleague-memory.ts';
import { scopeOfPath } from '../folder/scopes.ts';
import { agentPlace } from '../search/knowledge-query.ts';

// What an agent may find and open. Every search asks here before it ranks, so that nothing else takes a place or
// moves a score.

/**
 * Tells the notes that the agent may find: all but those of other agents and of chats that it is not in. In a turn for
 * colleagues, only theirs.
 */
export function noteReader(services: Services, reader: AgentInTurn): (item: KnowledgeItem) => boolean {
  const { agentId, runId } = reader;
  const chats = new Set(agentPlace(services.db, agentId).conversations);
  const view = colleagueView(services, runId);
  const isOpen = view && noteOpener(services, view);
  const mayRead = homeNoteReader(services, reader);
  return (item) => {
    if (!readsNote(mayRead, item) || (isOpen && !isOpen(item))) return false;
    // Some file systems open "Agents/…" too, which has no scope of its own.
    const isPlain = item.scope !== 'global' || !/^(agents|chats):/i.test(item.id);
    const { scope, scopeId = '' } = isPlain
      ? item
      : scopeOfPath(notePath(item.id).replace(/^\w+/, (top) => top.toLowerCase()));
    return scope === 'agent' ? scopeId === agentId : scope !== 'conversation' || chats.has(scopeId);
  };
}

/** Whether the agent could read the path without asking anybody. Without an agent it is the runtime that reads. */
export function mayRead(services: Services, reader: AgentInTurn | undefined, path: string): boolean {
  if (reader === undefined) return true;
  const step = { ...reader, capability: 'read', path } as const;
  return services.security.check(step) === 'open' && !whyKeptAtHome(services, step);
}
