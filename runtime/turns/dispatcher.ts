import type { Origin } from '../../common/origin.ts';
import type { HeldWork } from '../../common/records/activity.ts';

/** Turns due wakes into runs, one main lane for each agent, and lets lines into a running turn. */
export interface Dispatcher {
  start(): void;
  stop(): Promise<void>;
  /** How many heavy child processes may run at once. */
  capacity(): number;
  /** The live turns. */
  activity(): {
    agentId: string;
    runId: string;
    conversationId?: string;
    taskId?: string;
    split?: { id: string };
    deviceId?: string;
    origin?: Origin;
  }[];
  heldWork(agentId: string): HeldWork | undefined;
  /** Folds the chat's new lines into the running turn and says whether it took them all. Never wakes. */
  steer(agentId: string, chatId: string): Promise<boolean>;
  /** Folds only: the chat is not picked next. */
  hear(agentId: string, chatId: string): void;
  /** For an important line: folds it in, else interrupts the turn; without a turn it wakes the agent. */
  urgent(agentId: string, chatId: string): void;
  /** Lets idle agents pick up quiet lines a little later. */
  quietArrived(agentIds: string[]): void;
  /** The person's stop; false when no such turn runs. */
  interrupt(agentId: string, chatId?: string): Promise<boolean>;
  /** Folds a note into a running turn; `missed` is called when the turn ended before it arrived. */
  tell(agentId: string, runId: string, text: string, missed?: () => void): Promise<unknown>;
  cancelRun(runId: string): Promise<boolean>;
}
