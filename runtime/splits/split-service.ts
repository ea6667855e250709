export interface SplitGroup {
  parentRunId: string;
  conversationId?: string;
  taskId?: string;
}

/** What the runtime needs of split work so far. The service itself is not built yet. */
export interface SplitService {
  get(splitId: string): { group?: SplitGroup } | undefined;
  /** Stops the parts that work on a task or in a chat. */
  stop(which: { taskId: string } | { conversationId: string; agentId?: string }, by: string): unknown;
  /** Ends the run's call that waits for its parts. */
  endWait(runId: string): void;
  /** Whether the split's parent run waits for its parts. */
  waitingForSplit(splitId: string): boolean;
}
