import type { MeaningDoc } from './meaning-doc.ts';

export interface RankedHit {
  key: string;
  score: number;
  byMeaning?: boolean;
}

/** What the runtime needs of search by meaning so far. The service itself is not built yet. */
export interface VectorService {
  /** Whether an embedding model is chosen. */
  available(): boolean;
  /** Blends the caller's word hits, best first, with the meaning of the documents. */
  rank(request: {
    query: string;
    limit: number;
    words: RankedHit[];
    docs: readonly MeaningDoc[];
  }): Promise<{ hits: RankedHit[]; note?: string }>;
  /** Drops what is stored under the key. */
  forget(prefix: string): void;
}
