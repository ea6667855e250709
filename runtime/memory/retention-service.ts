import type { HistoryPurge } from '../../common/methods/notes.ts';

/** What the runtime needs of data retention so far. The service itself is not built yet. */
export interface RetentionService {
  /** Refuses an account that the app did not sign in itself, or that has a turn running. */
  purgeProviderHistory(accountId: string): Promise<HistoryPurge>;
}
