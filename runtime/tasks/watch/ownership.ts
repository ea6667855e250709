/** What the runtime needs of the ownership watchdog so far. The watchdog itself is not built yet. */
export interface Ownership {
  /** Ends when the ownerless task has an owner, or nothing had to be done. One placement runs per task. */
  place(taskId: string): Promise<void>;
}
