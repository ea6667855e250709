export const knowledgeScopes = [
  'global',
  'space',
  'agent',
  'conversation',
  'website',
  'app',
  'mode',
  'reference',
] as const;
export const noteKinds = ['fact', 'preference', 'experience', 'procedure', 'plan', 'note'] as const;
export const knowledgeKinds = [...noteKinds, 'reference'] as const;
export const sourceKinds = ['user', 'message', 'run', 'web', 'file', 'agent', 'import'] as const;

export type KnowledgeScope = (typeof knowledgeScopes)[number];
export type KnowledgeKind = (typeof knowledgeKinds)[number];

export const defaultConfidence = 0.7;

/** One JSON value in older versions of a note, so that a new field needs no column. */
export interface KnowledgeSource {
  /** "agent" also where others' words are in the note, as after reading a page: `ref` then begins with "said by …". */
  kind: (typeof sourceKinds)[number];
  ref?: string;
  trusted: boolean;
}

/** A note of the memory folder, or a row of the `knowledge` table. */
export interface KnowledgeItem {
  /** Of a note: its path with ":" for "/", which ends in ".md". Any other id names a row. */
  id: string;
  scope: KnowledgeScope;
  scopeId?: string;
  kind: KnowledgeKind;
  title: string;
  /** When the note matters and what it changes. Rows have none. */
  description?: string;
  body: string;
  tags: string[];
  source: KnowledgeSource;
  confidence: number;
  pinned: boolean;
  validFrom?: number;
  validTo?: number;
  recordedAt: number;
  /** When this version was corrected or expired. */
  expiredAt?: number;
  /** The item that this version belongs to or replaces. */
  supersedes?: string;
  createdBy: string;
  /** Nothing counts in these two any more: they are what earlier versions left. */
  uses: number;
  lastUsedAt?: number;
}

/** A note that holds the words of a search. */
export interface FoundNote extends Pick<KnowledgeItem, 'id' | 'scope' | 'scopeId' | 'title'> {
  /** Its text around the words. */
  snippet: string;
}

export interface KnowledgePage {
  /** Newest first. */
  items: KnowledgeItem[];
  /** The cursor of the following page. */
  next?: string;
  /** The kinds that are stored at all; only on the first page. */
  kinds?: KnowledgeKind[];
}

/** All that a person's search reads of a note. */
export function noteWords({ title, description = '', body, tags }: KnowledgeItem): string {
  return [title, description, body, ...tags].join('\n');
}

export function asKnowledgeKind(value: unknown): KnowledgeKind | undefined {
  return knowledgeKinds.find((kind) => kind === value);
}
