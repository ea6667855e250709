import type { Origin } from '../../../common/origin.ts';
import { rulesByWord, wordsWhere } from '../../../common/word-rules.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';

interface ReasonRules {
  /** When two wakes become one, the reason with the lower number stays. */
  priority: number;
  /** Whether a person speaks to the agent, or waits for what it does, whatever is unread in the chat. */
  person: 'waits' | 'speaks' | 'neither';
  /** It only sets an agent to work on a task, and has nothing left to say once that is no longer the agent's. */
  onlyWork: boolean;
  /** It goes on from the person's newest line, though that was read before. */
  goesOn: boolean;
}

const reasons = {
  answer: { priority: 0, person: 'waits', onlyWork: false, goesOn: true },
  message: { priority: 0, person: 'speaks', onlyWork: false, goesOn: true },
  manual: { priority: 0, person: 'waits', onlyWork: false, goesOn: true },
  /** News of what others do for it: work that it gave, leads or split. */
  child: { priority: 1, person: 'neither', onlyWork: false, goesOn: true },
  /** A task that it is to see to. Once that has ended, nobody is woken for it any more. */
  task: { priority: 3, person: 'neither', onlyWork: true, goesOn: false },
  event: { priority: 3, person: 'neither', onlyWork: false, goesOn: false },
  schedule: { priority: 4, person: 'neither', onlyWork: false, goesOn: false },
  retry: { priority: 5, person: 'neither', onlyWork: true, goesOn: true },
  review: { priority: 5, person: 'neither', onlyWork: true, goesOn: false },
  split: { priority: 6, person: 'neither', onlyWork: false, goesOn: true },
  fold: { priority: 6, person: 'neither', onlyWork: false, goesOn: false },
} as const satisfies Record<string, ReasonRules>;

export type WakeReason = keyof typeof reasons;

export const rulesOfReason = rulesByWord<WakeReason, ReasonRules>(reasons, {
  priority: 5,
  person: 'neither',
  onlyWork: false,
  goesOn: false,
});

export const workReasons = wordsWhere<WakeReason, ReasonRules>(reasons, ({ onlyWork }) => onlyWork);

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
