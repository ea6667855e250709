import type { QuitCause } from './decide-launch.ts';
import type { OtherStart } from './single-instance.ts';

interface Running {
  /** Why this run ends; nothing while it goes on. */
  endedBy?: QuitCause;
  show(): void;
  startAgain(): void;
}

/** A person who opens the app while it still quits wants it back. An update or the system starts it by itself. */
export function answerOtherStart({ background }: OtherStart, { endedBy, show, startAgain }: Running): void {
  if (background) return;
  if (!endedBy) show();
  else if (endedBy === 'person') startAgain();
}
