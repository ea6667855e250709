import type { Task } from '../../records/task.ts';
import { answerFields, answerWords } from './answer-values.ts';

/** The one option that a finished to-do was answered with; nothing when it was dropped, declined or got several. */
export function singleChoiceOf(todo: Pick<Task, 'status' | 'result'> | undefined): string | undefined {
  if (todo?.status !== 'done') return undefined;
  const { declined, choices, choice, value } = answerFields(todo.result?.answer);
  const picked = answerWords(choices ?? choice ?? value);
  return !declined && picked.length === 1 ? picked[0] : undefined;
}
