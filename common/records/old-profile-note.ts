/** What the desktop app leaves in a data folder when it has set another one aside. */
export interface OldProfileNote {
  reason: string;
  /** Where the other data lies. */
  path: string;
  at: number;
  schema?: number;
  restoreOffered?: true;
  /** Why an attempt to bring it back failed. */
  restoreProblem?: string;
}
