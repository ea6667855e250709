import { humanId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { behindTask } from '../../../turns/input/speakers.ts';

/** Whose a task's words are once somebody hands them on, or makes another task of them. */
export type RepeatedWords = Required<Pick<TaskLedger, 'behind' | 'answers'>>;

/** The owner makes them their own by giving them. */
export function repeatedWords(task: Task, by: string): RepeatedWords {
  return by === humanId
    ? { behind: [], answers: [] }
    : { behind: behindTask(task), answers: task.ledger.answers ?? [] };
}
