import type { PaneTarget, StoredTab } from '../../../common/records/side-tabs.ts';

interface Giver {
  id: string;
  name: string;
}

/** Who sees which tab, on which of the company's PCs. */
export interface PaneShares {
  /** The company's people with their PCs, the owner first. */
  targets(): PaneTarget[];
  put(
    person: string,
    entry: StoredTab,
    options: { pc?: string; mode: 'open' | 'share'; by?: Giver; signal?: AbortSignal },
  ): Promise<{ pc: string; id: string; space: string }>;
  /** Gives those who see the entry from now on. */
  share(
    entry: StoredTab,
    change: { people?: string[]; add?: string[]; remove?: string[]; pcs?: Record<string, string>; by?: Giver },
    signal?: AbortSignal,
  ): Promise<string[]>;
  take(place: { person: string; pc: string; space: string }, entryId: string): Promise<boolean>;
  isSharedWith(shareKey: string, personId: string): boolean;
  /** Calls a peer method of another PC, through the company's PC where there is no link of one's own. */
  callPc(
    pc: string,
    method: string,
    params: Record<string, unknown>,
    options?: { signal?: AbortSignal; timeoutMs?: number },
  ): Promise<unknown>;
}
