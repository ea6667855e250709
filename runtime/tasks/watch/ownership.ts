export interface TaskTurnEnd {
  agentId: string;
  taskId: string;
  runId: string;
  /** "stopped" is the person's stop, "interrupted" any other cut. */
  outcome: 'done' | 'failed' | 'stopped' | 'interrupted';
  progressed: boolean;
}

/** What the runtime needs of the ownership watchdog so far. The watchdog itself is not built yet. */
export interface Ownership {
  /** At start: takes up the work of the runs that were cut off, and gives the number of tasks that continue. */
  recover(left: { interruptedRuns: string[] }): number;
  /** Ends when the ownerless task has an owner, or nothing had to be done. One placement runs per task. */
  place(taskId: string): Promise<void>;
  afterTurn(end: TaskTurnEnd): void;
}
