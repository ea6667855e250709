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

/** A turn was stopped for good. */
export const stopTexts = {
  /** By the Stop button, or because its chat, task or agent is gone. */
  turn: engineErrors.cancelled().message,
  /** With everything else that agents do. */
  allWork: 'All agent work was stopped by the person.',
  part: 'The split was stopped.',
  taskWaits: 'What this task comes after is not done after all.',
  accountGone: 'The company no longer shares this plan with this PC.',
  pcRemoved: 'This PC was removed from the company.',
};

/** The end of a turn for good. */
export interface Stop {
  /** The person or agent who wants it; `systemId` where the app does, or another PC that doesn't say for whom. */
  by: string;
  at: number;
  kind: keyof typeof stopTexts;
}

/** A run keeps why it ended as its error, in these words. Those of other PCs and older versions have the same. */
export function whyEnded({ error }: Pick<Run, 'error'>): Cut | Stop['kind'] | undefined {
  return byText.get(error);
}

const kinds = [cutTexts, stopTexts].flatMap((texts) => Object.entries(texts) as [Cut | Stop['kind'], string][]);
const byText = new Map<string | undefined, Cut | Stop['kind']>(kinds.map(([kind, text]) => [text, kind]));

/** Whether a person wanted that the work ends. */
export function wasStopped(run: Pick<Run, 'error'>): boolean {
  return ['turn', 'allWork'].includes(whyEnded(run) ?? '');
}
