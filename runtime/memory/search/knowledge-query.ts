import { textOrUndefined } from '../../../common/columns.ts';
import type { KnowledgeItem, KnowledgeKind, KnowledgeScope } from '../../../common/records/knowledge.ts';
import type { Database } from '../../storage/database.ts';
import { scopeFolder, topFolderOf } from '../folder/scopes.ts';
import { noteHasEnded } from '../knowledge/note-end.ts';

export interface KnowledgeQuery {
  /** Empty lists the newest notes instead. */
  text: string;
  limit?: number;
  folders?: readonly string[];
  /** Without `folders`: search what this agent sees. */
  agentId?: string;
  conversationId?: string;
  scopes?: readonly KnowledgeScope[];
  kinds?: readonly KnowledgeKind[];
  /** When the items must be valid; now, unless given. */
  at?: number;
  mode?: string;
  before?: number;
  /** What the searcher may see. Other items take no place among the hits. */
  accepts?(item: KnowledgeItem): boolean;
}

export interface KnowledgeHit {
  item: KnowledgeItem;
  score: number;
  /** For the agent: what matched, and how old it is. */
  why: string;
}

export function agentPlace(db: Database, agentId: string): { spaceId?: string; conversations: string[] } {
  const chats = db.all<{ id: string }>(
    'SELECT conversation_id AS id FROM members WHERE member_id = ? AND left_at IS NULL ORDER BY conversation_id',
    [agentId],
  );
  return { spaceId: spaceOfAgent(db, agentId), conversations: chats.map(({ id }) => id) };
}

export function spaceOfAgent(db: Database, agentId: string): string | undefined {
  return textOrUndefined(db.get('SELECT space_id FROM agents WHERE id = ?', [agentId])?.space_id);
}

/** An empty folder is the whole memory; an empty list is nothing. */
export function searchFolders(
  db: Database,
  { folders, agentId, conversationId, scopes }: Omit<KnowledgeQuery, 'text'>,
): string[] {
  if (folders) return [...new Set(folders.map(tidyFolder))];
  const place = agentId ? agentPlace(db, agentId) : undefined;
  const chats = conversationId ? [conversationId] : place?.conversations;
  const foldersOf = (scope: KnowledgeScope): string[] => {
    if (scope === 'agent' && place) return [scopeFolder(scope, agentId)];
    if (scope === 'space' && place) return place.spaceId ? [scopeFolder(scope, place.spaceId)] : [];
    if (scope === 'conversation' && chats) return chats.map((id) => scopeFolder(scope, id));
    return [topFolderOf(scope)];
  };
  if (scopes?.length) return [...new Set(scopes.flatMap(foldersOf))];
  return place ? (['global', 'space', 'agent', 'reference', 'conversation'] as const).flatMap(foldersOf) : [''];
}

export function inFolders(path: string, folders: readonly string[]): boolean {
  return folders.some((folder) => folder === '' || (path.startsWith(folder) && path[folder.length] === '/'));
}

export function noteMatches(item: KnowledgeItem, query: Omit<KnowledgeQuery, 'text'>, now: number): boolean {
  const { at = now, scopes, kinds, before = Infinity } = query;
  return (
    (item.validFrom ?? at) <= at &&
    !noteHasEnded(item, at) &&
    (!scopes?.length || scopes.includes(item.scope)) &&
    (!kinds?.length || kinds.includes(item.kind)) &&
    !isOfAnother(item, 'conversation', query.conversationId) &&
    !isOfAnother(item, 'mode', query.mode) &&
    item.recordedAt < before &&
    (query.accepts?.(item) ?? true)
  );
}

function isOfAnother(item: KnowledgeItem, scope: KnowledgeScope, id?: string): boolean {
  return Boolean(id) && item.scope === scope && item.scopeId !== id;
}

function tidyFolder(folder: string): string {
  return folder
    .trim()
    .replaceAll('\\', '/')
    .replace(/^memory(\/|$)/, '')
    .replace(/^\/+|\/+$/g, '');
}
