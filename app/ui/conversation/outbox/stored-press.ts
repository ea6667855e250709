import type { Method, Sent } from '../../../../common/methods/methods.ts';
import { SignalMap } from '../../data/signal-map.ts';
import type { AnswerTarget } from '../blocks/asks/receipts.ts';

/** Each says in its parameters which state it changes, so that it does no harm hours later, nor when it comes twice. */
type KeptMethod = Extract<
  Method,
  | 'tasks.addLine'
  | 'tasks.finish'
  | 'tasks.update'
  | 'tasks.answerCard'
  | 'todos.decline'
  | 'todos.snooze'
  | 'blocks.answer'
>;

export type KeptCall = { [Name in KeptMethod]: { method: Name; params: Sent<Name> } }[KeptMethod];

/** A tick, an answer or a new to-do that waits for the runtime, among the lines. */
export interface StoredPress {
  /** `pressId` */
  id: string;
  at: number;
  call: KeptCall;
  /** How the person knows what they pressed on. */
  title: string;
  /** The task that it changes, as the person saw it. */
  seen?: { id: string; rev: number; movedAt: number };
  /** An answered question of a line, and what its receipt says. */
  receipt?: { target: AnswerTarget; words: string };
}

/** Those that wait, as far as this page knows. */
export const waitingPresses = new SignalMap<StoredPress>();
