// What a colleague may do with tasks, on the page and on a PC of their own.
import { answerWithNote } from '../../../common/blocks/answers/decline.ts';
import { hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import type { AnswerInput } from '../asks/answer-ask.ts';
import type { TaskPatch } from './changes/task-patch.ts';
import { isInvolved } from './giving/give-rights.ts';

interface Ending {
  status: 'done' | 'dropped';
  summary: string;
  answer?: unknown;
  /** What they wrote beside the answer. */
  note?: string;
  sent?: Pick<AnswerInput, 'clientId' | 'doneCount' | 'photos' | 'onWay'>;
}

/** A hidden task is refused exactly like a missing one. */
export function colleagueTask(
  { db, tasks }: Pick<Services, 'db' | 'tasks'>,
  colleague: Person,
  taskId: string,
): TaskView {
  return colleagueCanSeeTask(db, colleague.id, { id: taskId })
    ? tasks.requireView(taskId)
    : throwNotFound('Task', { taskId });
}

export function requireOwnTask(task: Task, colleague: Person): void {
  if (!mayChange(task, colleague)) forbidOn(task, 'Only your own tasks can be changed.');
}

function mayChange(task: Task, colleague: Person): boolean {
  return colleague.role === 'ceo' || isInvolved(colleague.id, task);
}

export function updateAsColleague(
  services: Pick<Services, 'db' | 'tasks'>,
  colleague: Person,
  id: string,
  patch: TaskPatch,
  rev?: number,
): TaskView {
  const task = colleagueTask(services, colleague, id);
  requireOwnTask(task, colleague);
  if (patch.parentId) colleagueTask(services, colleague, patch.parentId);
  return services.tasks.update(task.id, patch, colleague.id, rev);
}

export function finishAsColleague(
  services: Pick<Services, 'db' | 'tasks'>,
  colleague: Person,
  id: string,
  ending: Ending,
): TaskView {
  const { tasks } = services;
  const { status, summary, answer, note, sent } = ending;
  const task = colleagueTask(services, colleague, id);
  const mayComplete = task.assigneeKind === 'human' ? task.assigneeId === colleague.id : colleague.role === 'ceo';
  const allowed = status === 'done' ? mayComplete : mayChange(task, colleague);
  if (!allowed) forbidOn(task, 'Only your own to-dos and tasks can be finished here.');

  if (!task.widget || status !== 'done') return tasks.finish(task.id, { status, summary }, colleague.id);
  if (hasSecretField(task.widget)) {
    const text = 'This form asks for a password or key. Only the owner of the organisation enters those.';
    forbidOn(task, text, { reason: 'owner_secret' });
  }
  return tasks.answer({ taskId: task.id, answer: answerWithNote(answer, note), by: colleague.id, ...sent }) ?? task;
}

export function forbidOn(task: Task, text: string, details?: { reason: string }): never {
  throw new OstrelError('forbidden', text, { details: { taskId: task.id, ...details } });
}
