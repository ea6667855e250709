import type { NoticeKind } from '../notices.ts';

/** Every way in which work that somebody gave can end for them, and for whoever had it. */
export type HandOverEnd =
  'done' | 'reopened' | 'doneBefore' | 'dropped' | 'declined' | 'holderGone' | 'takenBack' | 'calledOff' | 'givenOn';

/** Those in which somebody other than the holder has to see to the work again. */
export type ReturnEnd = 'declined' | 'holderGone';

interface Ending {
  /** Whom it is news for: the giver, or the holder from whom somebody took it. */
  tells: 'giver' | 'holder';
  notice: NoticeKind;
  /** The list of tasks shows it with what came of it. */
  listed?: true;
  title(task: string, by: string): string;
}

/** What a person is told of each end, together with its reason. An agent is woken with the same news. */
export const handOverEnds: Readonly<Record<HandOverEnd, Ending>> = {
  done: { tells: 'giver', notice: 'done', listed: true, title: (task) => `Done: ${task}` },
  // Whoever ended it, or somebody else, took that back.
  reopened: { tells: 'giver', notice: 'done', title: (task, by) => `${by} opened again: ${task}` },
  // By whoever had it, on a PC that was yet to hear that it had changed hands.
  doneBefore: { tells: 'holder', notice: 'todo', title: (task, by) => `${by} has done already: ${task}` },
  dropped: { tells: 'giver', notice: 'done', title: (task) => `Dropped: ${task}` },
  declined: { tells: 'giver', notice: 'todo', title: (task, by) => `${by} can't do: ${task}` },
  holderGone: { tells: 'giver', notice: 'todo', title: (task, by) => `${by} has left: ${task}` },
  takenBack: { tells: 'holder', notice: 'done', title: (task, by) => `${by} took back: ${task}` },
  // Dropped or deleted by somebody else, by itself or with its quest.
  calledOff: { tells: 'holder', notice: 'todo', title: (task, by) => `No longer needed, says ${by}: ${task}` },
  givenOn: { tells: 'giver', notice: 'done', title: (task, by) => `${by} gave on: ${task}` },
};
