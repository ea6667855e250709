interface HistoryPurge {
  accountId: string;
  label: string;
  /** What the engine deleted. */
  purged: number;
  /** The account's stored engine sessions that were dropped, so that its next turns start fresh. */
  renewed: number;
  message?: string;
}

/** What the runtime needs of data retention so far. The service itself is not built yet. */
export interface RetentionService {
  /** Refuses an account that the app did not sign in itself, or that has a turn running. */
  purgeProviderHistory(accountId: string): Promise<HistoryPurge>;
}
