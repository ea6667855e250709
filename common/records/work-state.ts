import { listText } from '../text/present-texts.ts';

/** The switch that stops all agent work on the person's PCs, as it stands on this one. */
export interface WorkState {
  stopped: boolean;
  /** When it last changed here. */
  at: number;
  /** The name of the device that stopped the work; absent for this PC. */
  stoppedFrom?: string;
  /** How many runs the stop ended. */
  stoppedRuns?: number;
  /** The company was opened from a backup, and the one that was saved may go on. */
  copy?: true;
  /** The names of the person's other PCs that have yet to hear of the stop. */
  unreached?: string[];
  /** In the answer to a press: the PC's other companies, whose work goes on once it is resumed there. */
  alsoStopped?: string[];
  /** In the same answer: those that did not hear of it. Nobody tells them later. */
  goOn?: string[];
  /** The PC was removed from the company: no agent works here until it is let in again. */
  removed?: true;
  /** The device that removed it, where its person may remove that one here instead: the PC then goes on. */
  overrules?: string;
  /** A member's PC was: there, only what is the company's has ended. */
  left?: true;
  /** Its person left the company by themselves: nobody removed it. */
  byPerson?: true;
  /** The company has let it in again. What works for the company begins with the next start. */
  isBack?: true;
  /** Turns are running or held. */
  working: boolean;
}

/** Of the PC's other companies. */
export function goesOnTexts(
  names: readonly string[],
  state: Pick<WorkState, 'unreached'>,
): { title: string; body: string } {
  const [it, window] = names.length === 1 ? ['it', 'its window'] : ['them', 'their windows'];
  const body = [`Stop ${it} in ${window}`, unreachedText(state), 'All else has stopped'].filter(Boolean).join('. ');
  return { title: `Agent work goes on in ${listText(names)}`, body: `${body}.` };
}

/** Says on which PCs agents may work on; empty when the stop holds everywhere. */
export function unreachedText({ unreached = [] }: Pick<WorkState, 'unreached'>): string {
  return unreached.length > 0 ? `Not reached yet: ${unreached.join(', ')}` : '';
}
