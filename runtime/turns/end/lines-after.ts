import type { Cut } from '../journal/why-ended.ts';

/** Every way in which a turn ends for the lines that it was about. */
export type TurnEnd =
  | 'done'
  /** Its answer is whole, and it goes on with lines that came in behind that. */
  | 'answered'
  /** It broke off within an answer, which stays: its reader decides how it goes on. */
  | 'halfAnswered'
  | 'failed'
  /** It failed for the last time. */
  | 'givenUp'
  | 'stopped'
  | Cut
  /** Its PC cannot be reached, and another one goes on with the agent: before it had called anything, or later. */
  | 'lostAtOnce'
  | 'lostMidway';

type LinesAfter =
  /** They are seen to, on all PCs. */
  | 'seenTo'
  /** The same, but for those that came in while it ran. */
  | 'stopped'
  /** The agent leaves them until it is asked again. Where another PC had begun with them, they may still be seen to. */
  | 'left'
  /** The agent takes them up again by itself. */
  | 'again'
  /** They wait, and the chat says for what. */
  | 'waiting';

/** What becomes of these lines. */
export const linesAfter = {
  done: 'seenTo',
  answered: 'seenTo',
  stopped: 'stopped',
  halfAnswered: 'left',
  givenUp: 'left',
  failed: 'again',
  urgent: 'again',
  shutdown: 'again',
  reminder: 'again',
  steps: 'again',
  continue: 'again',
  move: 'again',
  sleep: 'again',
  joined: 'again',
  lostAtOnce: 'again',
  lostMidway: 'waiting',
} as const satisfies Readonly<Record<TurnEnd, LinesAfter>>;

/** The ends after which lines come to this. */
export type EndWith<After extends LinesAfter> = {
  [End in TurnEnd]: (typeof linesAfter)[End] extends After ? End : never;
}[TurnEnd];
