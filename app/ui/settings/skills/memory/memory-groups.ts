import type { KnowledgeItem } from '../../../../../common/records/knowledge.ts';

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

export function groupOf({
  scope,
  scopeId,
}: Pick<KnowledgeItem, 'scope' | 'scopeId'>): Pick<MemoryGroup, 'kind' | 'id'> {
  const kind = groupKinds.find((one) => one === scope);
  return kind && scopeId ? { kind, id: scopeId } : { kind: 'company', id: '' };
}
