import type { Origin } from '../../../common/origin.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';

/** When two wakes become one, the reason with the lower number stays. */
const reasonPriorities = {
  answer: 0,
  message: 0,
  manual: 0,
  /** News of what others do for it: work that it gave, leads or split. */
  child: 1,
  /** A task that it is to see to. Once that has ended, nobody is woken for it any more. */
  task: 3,
  event: 3,
  schedule: 4,
  retry: 5,
  review: 5,
  split: 6,
  fold: 6,
} as const;

const unknownReasonPriority = 5;

export type WakeReason = keyof typeof reasonPriorities;

/**
 * By the id that a wake got on the first PC which sent it on: how many PCs it has passed. What joined it here, and never
 * travelled, stands under "".
 */
export type WakeTrips = Record<string, number>;

/** What a wake is about; a request and a stored wake share it. */
interface WakeSubject {
  agentId: string;
  reason: WakeReason;
  conversationId?: string;
  taskId?: string;
  /** What the agent reads in its turn, in its own first person. */
  note?: string;
  origin?: Origin;
  /** The queue adds those for whom the turn works that asks for the wake, or who make the call. */
  wokenBy: WhoseWords;
  /** For one that came from another PC. */
  trips?: WakeTrips;
  /** Waiting wakes of one agent with the same key become one. By default made of reason, chat and task. */
  coalesceKey?: string;
}

export interface WakeRequest extends WakeSubject {
  /** Now, when absent. */
  dueAt?: number;
}

/** As an older version stored or sent it: it may not say whose words it was. */
export type Unsigned<Some extends WakeSubject> = Omit<Some, 'wokenBy'> & { wokenBy?: WhoseWords };

/** These only set an agent to work on a task, and have nothing left to say once it is no longer the agent's. */
export const workReasons: readonly WakeReason[] = ['retry', 'review', 'task'];

/** One reason for an agent to take a turn. */
export interface Wake extends WakeSubject {
  /** Changes with every claim, so only the holder of the claim can finish the wake. */
  id: string;
  dueAt: number;
  /** For joined wakes, the time of the earliest. */
  createdAt: number;
  claimedAt?: number;
  /** How often the wake was claimed. */
  attempts: number;
  /** How often in a row it came back with nothing done, since anything new joined it. */
  idleReturns?: number;
}

export interface ClaimedWake extends Wake {
  claimedAt: number;
}

export function reasonPriority(reason: WakeReason): number {
  // A stored reason may come from another version of the app.
  return reasonPriorities[reason] ?? unknownReasonPriority;
}
