import type { Run } from '../../../common/records/run.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';

/** A turn was cut off, and its work goes on later. */
export const cutTexts = {
  urgent: 'Interrupted by an important message.',
  shutdown: 'The app stopped before this run finished.',
  reminder: 'Interrupted by a reminder.',
  continue: 'Continued in a new turn.',
  steps: 'Goes on in a new turn: this one had as many steps as a turn may have.',
  move: 'I moved to another PC.',
  sleep: 'Cut off while the PC slept.',
  joined: 'Begun anew with what was done on another PC.',
};
export type Cut = keyof typeof cutTexts;

/** A turn was stopped for good. `isPersons`: its agent hears that a person wanted the work to end. */
export const stopKinds = {
  /** By the Stop button, or because its chat, task or agent is gone. */
  turn: { text: engineErrors.cancelled().message, isPersons: true },
  /** With everything else that agents do. */
  allWork: { text: 'All agent work was stopped by the person.', isPersons: true },
  part: { text: 'The split was stopped.', isPersons: false },
  taskWaits: { text: 'What this task comes after is not done after all.', isPersons: false },
  accountGone: { text: 'The company no longer shares this plan with this PC.', isPersons: false },
  pcRemoved: { text: 'This PC was removed from the company.', isPersons: false },
};

/** The end of a turn for good. */
export interface Stop {
  /** The person or agent who wants it; `systemId` where the app does, or another PC that doesn't say for whom. */
  by: string;
  at: number;
  kind: keyof typeof stopKinds;
}

/** A run keeps why it ended as its error, in these words. Those of other PCs and older versions have the same. */
export function whyEnded({ error }: Pick<Run, 'error'>): Cut | Stop['kind'] | undefined {
  return cutOf(error) ?? stopOf(error);
}

export function wasStoppedByPerson({ error }: Pick<Run, 'error'>): boolean {
  const kind = stopOf(error);
  return kind !== undefined && stopKinds[kind].isPersons;
}

function cutOf(error: string | undefined): Cut | undefined {
  return (Object.keys(cutTexts) as Cut[]).find((cut) => cutTexts[cut] === error);
}

function stopOf(error: string | undefined): Stop['kind'] | undefined {
  return (Object.keys(stopKinds) as Stop['kind'][]).find((kind) => stopKinds[kind].text === error);
}
