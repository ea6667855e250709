import type { QuitCause } from './decide-launch.ts';
import type { OtherStart, StartAnswer } from './single-instance.ts';

interface Running {
  /** Why this run ends; nothing while it goes on. */
  endedBy?: QuitCause;
  show(): void;
}

/**
 * Whoever opens the app while it still quits wants it back, and so does a person who signs in again at once. An update
 * starts the app by itself.
 */
export function answerOtherStart({ background }: OtherStart, { endedBy, show }: Running): StartAnswer {
  if (endedBy) return endedBy === 'update' ? 'here' : 'ending';
  if (!background) show();
  return 'here';
}
