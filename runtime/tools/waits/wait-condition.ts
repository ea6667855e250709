/** What a check saw; nothing while the condition is not met. */
type Seen = string | undefined;

/** Either asked again and again, or itself waiting for at most `maxMs` at a time. */
export type WaitCondition = (
  | { everyMs: number; check(signal: AbortSignal): Seen | Promise<Seen> }
  | { maxMs: number; until(signal: AbortSignal, msLeft: number): Promise<Seen> }
) & {
  /** What it saw when that was not what it waited for. */
  instead?(): Seen;
};

export interface WaitResult {
  met: boolean;
  afterMs: number;
  seen?: string;
}
