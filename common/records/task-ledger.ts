import { columnsThat } from './shared-columns.ts';
import type { Task, WaitingOn } from './task.ts';

/** What a task remembers beyond its columns. */
export interface TaskLedger {
  /** When the work last moved: opened, waited, reopened, rescheduled. */
  movedAt?: number;
  /** The steps, twice: as texts and as items. Where the two differ the texts hold. */
  plan?: string[];
  checklist?: ChecklistItem[];
  /** The checklist item this task was made from. */
  item?: { of: string; id: string };
  /** The finished task that this one runs again. */
  again?: string;
  /** The team word given with team work. */
  team?: string;
  /** Where an ask was made, and for which task. */
  askedIn?: string;
  askedFor?: string;
  /** The devices on which the person has typed into this ask and not sent it: their next words don't answer it. */
  typedOn?: string[];
  /** The line that its notes quote, and the words as they stand there. */
  quoted?: { lineId: string; text: string };
  /** The PC that turns its recording into words. Until it has, no other gives it to anybody. */
  hearing?: string;
  /** Newest last. */
  facts?: string[];
  /** How often a repeating to-do was done. */
  doneCount?: number;
  /** When the person was last rung for its time. */
  ringedAt?: number;
  changes?: TaskChange[];
  /** For a colleague: when they made the last change that they can take back. 0 when there is none. */
  undoable?: number;
  /** Who gave it on, oldest first. */
  givers?: string[];
  /** The colleagues who had it before, latest last. Their PCs may hear of that when they have done it. */
  had?: string[];
  /**
   * The archived agents that had it, latest last, with what it waited for then. It goes back to one that is restored, while it
   * is still with whom it went `to`: a PC of a version before 0.3.47 gives it on and leaves this as it is. 0.3.47 names nobody.
   */
  left?: { by: string; to?: string; waitingOn?: WaitingOn }[];
  /** The model at home that the person had picked for the words it is from: no other is told of it, or works on it. */
  toldAtHome?: string;
  /** The colleagues for whose words an agent made it or gave it on. */
  behind?: string[];
  /** Who leads the company with the owner, and made it or gave it on at their own PC: their words are no colleague's there. */
  partner?: string;
  /** The lines of turns for others that the owner had answered, when an agent made it or gave it on. */
  answers?: string[];
  /** The tasks that it waited on and that have ended, the last of them then. It waits again if one of these ends is undone. */
  released?: { at: number; by: string[] };
  /** Who changed its notes last; absent while they stand as its creator wrote them. */
  notedBy?: string;
  /** Marks of the texts in it that the owner typed: any other text there is somebody else's (`own-texts.ts`). */
  typed?: string[];
  /** How often agents gave it on to each other, since a person gave it or somebody worked on it. */
  passes?: { count: number; since: number };
  /** Where the work router placed it, and why. */
  routed?: { to: string; at: number; why: string; unsure?: true };
  /** Why its agent's last turn failed, and when it is tried again by itself. */
  failed?: { why: string; at: number; next: number };
  /** How far up the work was reported as stuck, and to whom; it counts until the work moves on after `since`. */
  escalated?: { since: number; level: number; to?: string[] };
}

export interface ChecklistItem {
  id: string;
  text: string;
  done: boolean;
  /** Both set once the step is handed over as a task of its own. */
  owner?: string;
  taskId?: string;
}

/** What an undo brings back: all that people change. */
export const trackedFields = Object.values(columnsThat('tasks', { undo: true }));
/** The same in the ledger, the steps twice, as there. */
export const trackedEntries = ['plan', 'checklist', 'doneCount'] as const satisfies (keyof TaskLedger)[];
/** What the ledger knows of the texts, and of who gave the task on. It goes back with them, and is no change by itself. */
export const ledgerMarks = ['typed', 'notedBy', 'givers'] as const satisfies (keyof TaskLedger)[];

/** Only the fields that changed; null stands for absent. */
export type TrackedValues = { [Field in (typeof trackedFields)[number]]?: NonNullable<Task[Field]> | null } & {
  [Entry in (typeof trackedEntries | typeof ledgerMarks)[number]]?: NonNullable<TaskLedger[Entry]> | null;
} & { assignedBy?: string | null };

export interface TaskChange {
  id: string;
  at: number;
  by: string;
  kind: 'give' | 'update' | 'finish';
  before: TrackedValues;
  after: TrackedValues;
  /** It can't be undone, and no earlier one in its place: what was there before is not kept, or the change has another way back. */
  isFinal?: true;
  /** When it was undone. */
  undone?: number;
  undoneBy?: string;
}
