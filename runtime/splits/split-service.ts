/** What the runtime needs of split work so far. The service itself is not built yet. */
export interface SplitService {
  /** Whether the split's parent run waits for its parts. */
  waitingForSplit(splitId: string): boolean;
}
