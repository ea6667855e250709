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

/** What the runtime needs of stored knowledge so far. The service itself is not built yet. */
export interface KnowledgeService {
  list(filter: { scope: string; scopeId: string; limit: number }): KnowledgeItem[];
  save(item: Omit<KnowledgeItem, 'id'>): KnowledgeItem;
  /** Gives the new version, which supersedes the old one. */
  correct(id: string, change: { title: string; body: string }, by: string): KnowledgeItem;
}
