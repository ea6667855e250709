import type { KnowledgeItem } from '../../../../../common/records/knowledge.ts';
import type { Space } from '../../../../../common/records/space.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { authorName } from '../../../data/organisation.ts';
import { groupOf, type MemoryGroup } from './memory-groups.ts';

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
