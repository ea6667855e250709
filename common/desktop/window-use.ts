import { minuteMs } from '../time/durations.ts';

/** How a person uses a window of the app. */
export interface WindowUse {
  /** What they type goes there. */
  focused: boolean;
  /** When they last did something there; 0 for never. */
  usedAt: number;
}

/** Whoever does nothing for so long may have left. */
const stayMs = 2 * minuteMs;

/** Whether somebody is before the window, and so sees what it shows. A clock that was set back proves nobody's presence. */
export function isPersonAt({ focused, usedAt }: WindowUse, now: number): boolean {
  return focused && Math.abs(now - usedAt) < stayMs;
}
