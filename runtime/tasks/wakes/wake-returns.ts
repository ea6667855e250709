/**
 * Every way in which wakes go back to the queue, and what that says of them: `tried` and `idle` count until the wake is stuck,
 * `gotOn` lets it begin anew, and what is no fault of the work counts for nothing.
 */
const returns = {
  /** The turn failed. */
  failed: 'tried',
  /** Something else came first, before the turn had done anything. */
  untouched: 'idle',
  /** Something else came first, and the turn had got on with it. */
  begun: 'gotOn',
  /** The turn has answered what it began with. Lines behind that may still wait. */
  answered: 'gotOn',
  /** No model could run it: an outage, or a limit. */
  outage: 'blameless',
  /** The app ended, or the PC slept. */
  shutdown: 'blameless',
  sleep: 'blameless',
  /** The agent goes on from another PC, or with what it did there. */
  moved: 'blameless',
  /** The team rests. */
  rest: 'blameless',
} as const;

export type WakeReturn = keyof typeof returns;

/** So often a wake comes back with nothing done. Work that fails is given up before. */
export const maxIdleReturns = 5;

export function isTry(why: WakeReturn): boolean {
  return returns[why] === 'tried';
}

/** How often a wake has come back with nothing done, once it has gone back for this reason too. */
export function idleReturnsAfter(why: WakeReturn, before = 0): number {
  const meaning = returns[why];
  if (meaning === 'gotOn') return 0;
  return meaning === 'blameless' ? before : before + 1;
}
