import type { Task, TaskResult } from '../../common/records/task.ts';
import type { OverdueCall, TimeoutDecision } from '../tools/timeout-review.ts';

export interface Verdict {
  /** The result may stand. */
  ok: boolean;
  /** It was really tested. */
  checked: boolean;
  reason: string;
  /** The evidence that the runtime looked at itself does not hold. */
  fact?: boolean;
}

/** What the runtime needs of the companion model so far. It is not built yet. */
export interface Subconscious {
  /** Judges a result against its task's done condition, with the lines of the evidence checker as facts. */
  verify(task: Task, result: TaskResult): Promise<Verdict>;
  /** Decides whether a call that has passed its time is ended or given more. */
  toolTimeout(call: OverdueCall): Promise<TimeoutDecision>;
  /** Drops its open conversations, and whatever it stored whose text passes the test. */
  forget(test: (text: string) => boolean): void;
}
