export interface KnowledgeItem {
  id: string;
  scope: string;
  scopeId?: string;
  kind: string;
  title: string;
  body: string;
  source: { kind: string; ref?: string; trusted: boolean };
  createdBy: string;
}

/** A note of the memory folder; its id is its path there, with ":" for "/". */
interface PinnedNote extends Pick<KnowledgeItem, 'id' | 'title' | 'body'> {
  description?: string;
  recordedAt: number;
}

/** What the runtime needs of stored knowledge so far. The service itself is not built yet. */
export interface KnowledgeService {
  list(filter: { scope: string; scopeId: string; limit: number }): KnowledgeItem[];
  /** Those of the company, the agent's space, the agent and the chat. */
  pinned(agentId: string, chatId?: string): PinnedNote[];
  save(item: Omit<KnowledgeItem, 'id'>): KnowledgeItem;
  /** Gives the new version, which supersedes the old one. */
  correct(id: string, change: { title: string; body: string }, by: string): KnowledgeItem;
}
