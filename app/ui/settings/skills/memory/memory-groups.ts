import type { KnowledgeItem } from '../../../../../common/records/knowledge.ts';
import type { Space } from '../../../../../common/records/space.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { authorName } from '../../../data/organisation.ts';

/** In the order of the page. What has another scope is the company's. */
const groupKinds = ['company', 'space', 'agent', 'conversation', 'reference'] as const;

export interface MemoryGroup {
  key: string;
  kind: (typeof groupKinds)[number];
  id: string;
  /** The newest first. */
  items: KnowledgeItem[];
}

export function groupMemories(entries: readonly KnowledgeItem[]): MemoryGroup[] {
  const groups = new Map<string, MemoryGroup>();
  for (const entry of entries.toSorted((a, b) => b.recordedAt - a.recordedAt)) {
    const { kind, id } = groupOf(entry);
    const key = `${kind}:${id}`;
    const group = groups.get(key) ?? { key, kind, id, items: [] };
    group.items.push(entry);
    groups.set(key, group);
  }
  return [...groups.values()].sort((a, b) => groupKinds.indexOf(a.kind) - groupKinds.indexOf(b.kind));
}

/** The folders between the entry's group and its file. */
export function memoryFolderLine(entry: KnowledgeItem): string {
  const folders = entry.id.split(':').slice(groupOf(entry).id ? 2 : 1, -1);
  return folders.filter((folder) => folder !== 'pinned').join(' / ');
}

function groupOf({ scope, scopeId }: Pick<KnowledgeItem, 'scope' | 'scopeId'>): Pick<MemoryGroup, 'kind' | 'id'> {
  const kind = groupKinds.find((one) => one === scope);
  return kind && scopeId ? { kind, id: scopeId } : { kind: 'company', id: '' };
}

/** Whose memory it is. */
export function memoryPlace(note: Pick<KnowledgeItem, 'scope' | 'scopeId'>, spaces: readonly Space[]): string {
  return memoryGroupName(groupOf(note), spaces);
}

export function memoryGroupName({ kind, id }: Pick<MemoryGroup, 'kind' | 'id'>, spaces: readonly Space[]): string {
  if (kind === 'company') return 'Company';
  if (kind === 'space') return spaces.find((space) => space.id === id)?.name ?? id;
  if (kind !== 'conversation') return kind === 'agent' ? nameOrId(id) : `References of ${nameOrId(id)}`;
  const chat = chatsById.get(id);
  return chat ? chatTitle(chat) : `Chat ${id}`;
}

export function nameOrId(id: string): string {
  const name = authorName(id);
  return name === 'Former member' ? id : name;
}
