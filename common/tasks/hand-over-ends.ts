import type { NoticeKind } from '../notice-kinds.ts';
import { capitalized } from '../text/cut-text.ts';

/** Every way in which work that somebody gave can end for them, and for whoever had it. */
export type HandOverEnd =
  'done' | 'reopened' | 'doneBefore' | 'dropped' | 'declined' | 'holderGone' | 'takenBack' | 'calledOff' | 'givenOn';

/** Those in which somebody other than the holder has to see to the work again. */
export type ReturnEnd = 'declined' | 'holderGone';

interface Ending {
  notice: NoticeKind;
  /** The list of tasks shows it with what came of it. */
  listed?: true;
  title(task: string, by: string): string;
}

/** What a person is told of each end, together with its reason. An agent is woken with the same news. */
export const handOverEnds: Readonly<Record<HandOverEnd, Ending>> = {
  done: { notice: 'done', listed: true, title: (task) => `Done: ${task}` },
  // Whoever ended it, or somebody else, took that back.
  reopened: { notice: 'done', title: (task, by) => `${capitalized(by)} opened again: ${task}` },
  // By whoever had it, on a PC that was yet to hear that it had changed hands.
  doneBefore: { notice: 'todo', title: (task, by) => `${capitalized(by)} has done already: ${task}` },
  dropped: { notice: 'done', title: (task) => `Dropped: ${task}` },
  declined: { notice: 'todo', title: (task, by) => `${capitalized(by)} can't do: ${task}` },
  holderGone: { notice: 'todo', title: (task, by) => `${capitalized(by)} has left: ${task}` },
  takenBack: { notice: 'done', title: (task, by) => `${capitalized(by)} took back: ${task}` },
  // Dropped or deleted by somebody else, by itself or with its quest.
  calledOff: { notice: 'todo', title: (task, by) => `No longer needed, says ${by}: ${task}` },
  givenOn: { notice: 'done', title: (task, by) => `${capitalized(by)} gave on: ${task}` },
};
