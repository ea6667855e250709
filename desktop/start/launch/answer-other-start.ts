import type { QuitCause } from './decide-launch.ts';
import type { OtherStart, StartAnswer } from './single-instance.ts';

interface Running {
  /** Why this run ends; nothing while it goes on. */
  endedBy?: QuitCause;
  screen?: string;
  show(): void;
}

/**
 * Whoever opens the app while it still quits wants it back, and so does a person who signs in again at once. An update
 * starts the app by itself.
 */
export function answerOtherStart(other: OtherStart, { endedBy, screen, show }: Running): StartAnswer {
  if (endedBy) return endedBy === 'update' ? 'here' : 'ending';
  if (other.background) return 'here';
  if (other.screen && other.screen !== screen) return 'elsewhere';
  show();
  return 'here';
}
