import { existsSync } from 'node:fs';
import type { KnowledgeItem, KnowledgeKind, KnowledgeScope } from '../../../common/records/knowledge.ts';
import type { Services } from '../../services.ts';
import { folderFor } from '../../storage/memory-paths.ts';
import { listNotes, listNotesSync, newestItemFirst } from '../folder/list-notes.ts';
import type { MemoryFolder } from '../folder/memory-folder.ts';
import { normalizeScopeId, pinnedFolder, safeSegment, scopeFolder, topFolderOf } from '../folder/scopes.ts';
import { noteMatches, spaceOfAgent } from '../search/knowledge-query.ts';

export interface ListQuery {
  scope?: KnowledgeScope;
  scopeId?: string;
  kind?: KnowledgeKind;
  kinds?: readonly KnowledgeKind[];
  pinned?: boolean;
  before?: number;
  limit?: number;
  offset?: number;
}

const maxListed = 500;
const maxPinned = 200;

export async function listKnowledge(memory: MemoryFolder, query: ListQuery): Promise<KnowledgeItem[]> {
  const { scope, kind, kinds, pinned, before = Infinity, limit = 50, offset = 0 } = query;
  const scopeId = scope === 'global' ? undefined : (scope && normalizeScopeId(scope, query.scopeId)) || query.scopeId;
  const folder = scope ? (scopeId ? scopeFolder(scope, scopeId) : topFolderOf(scope)) : '';
  const passes = (item: KnowledgeItem) =>
    (!scope || item.scope === scope) &&
    (!scopeId || item.scopeId === safeSegment(scopeId)) &&
    (!kind || item.kind === kind) &&
    (!kinds?.length || kinds.includes(item.kind)) &&
    (pinned === undefined || item.pinned === pinned) &&
    item.recordedAt < before;
  const items = await listNotes(memory, [folder], passes, offset + Math.min(limit, maxListed));
  return items.sort(newestItemFirst).slice(offset);
}

/** From the widest folder to the narrowest, and in each the oldest first. */
export function pinnedNotesFor(
  memory: MemoryFolder,
  { db, clock }: Services,
  agentId: string,
  chatId?: string,
): KnowledgeItem[] {
  const spaceId = spaceOfAgent(db, agentId);
  const folders = [
    scopeFolder('global'),
    spaceId && scopeFolder('space', spaceId),
    scopeFolder('agent', agentId),
    chatId && scopeFolder('conversation', chatId),
  ];
  const isValid = (item: KnowledgeItem) => noteMatches(item, {}, clock.now());
  const notes: KnowledgeItem[] = [];
  for (const folder of folders.flatMap((one) => (one ? [one, folderFor(one, true)] : []))) {
    const pinned = `${folder}/${pinnedFolder}`;
    // Every turn asks, and most have no such folder: this look is the cheapest.
    if (!existsSync(memory.abs(pinned))) continue;
    notes.push(
      ...listNotesSync(memory, [pinned], isValid, maxPinned - notes.length)
        .sort(newestItemFirst)
        .reverse(),
    );
  }
  return notes;
}
