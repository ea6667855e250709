// A quest holds to-dos, one level deep.
import { OstrelError } from '../../../../common/errors.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { refuseQuestOfOtherSide } from '../../../sync/members/chat-sides.ts';
import { refuseOn } from '../texts.ts';

type Place = Pick<Task, 'kind' | 'parentId'>;

const nestedQuestText = 'A quest never sits in another quest.';

export function questOf({ tasks }: Services, task: Task): Task | undefined {
  return task.parentId ? tasks.repo.get(task.parentId) : undefined;
}

export function openQuestOf(services: Services, task: Task): Task | undefined {
  const quest = questOf(services, task);
  return isClosedStatus(quest?.status) ? undefined : quest;
}

/** The task's open quest when this agent owns it: news of a to-do reaches that agent on the quest. */
export function questOwnedBy(services: Services, task: Task, agentId: string): Task | undefined {
  const quest = openQuestOf(services, task);
  return quest && agentOwnerOf(quest) === agentId ? quest : undefined;
}

/** A parent inside a quest stands for that quest; a loose to-do is about to become one. */
export function questForNewTask(services: Services, { kind, parentId }: Partial<Place>): Task | undefined {
  if (!parentId) return undefined;
  if (kind === 'quest') throw new OstrelError('bad_request', nestedQuestText);
  const parent = requireParent(services, parentId);
  const quest = questOf(services, parent) ?? parent;
  checkOpen(quest);
  return quest;
}

/** Whether a task may take this kind and sit in this quest. */
export function checkPlace(services: Services, task: Task, { kind, parentId }: Place): void {
  if (parentId && parentId !== task.parentId) {
    if (kind === 'quest') refuseOn(task.id, 'bad_request', nestedQuestText);
    if (parentId === task.id) refuseOn(task.id, 'bad_request', 'A to-do cannot go into itself.');
    const quest = requireParent(services, parentId);
    if (quest.kind !== 'quest') refuseOn(parentId, 'bad_request', 'That is a to-do, not a quest.');
    checkOpen(quest);
    refuseQuestOfOtherSide(services, task.id, quest.id);
  }
  if (kind === task.kind) return;
  if (kind === 'quest' && parentId) {
    refuseOn(task.id, 'bad_request', 'A quest never sits in another quest; move it out first.');
  }
  if (kind === 'todo' && services.tasks.repo.children(task.id).length > 0) {
    refuseOn(task.id, 'bad_request', 'This quest holds to-dos; move them out first.');
  }
}

/** Before a finished to-do is opened again. */
export function checkQuestOpenFor(services: Services, task: Task): void {
  const quest = questOf(services, task);
  if (!quest || !isClosedStatus(quest.status)) return;
  const details = { taskId: task.id, questId: quest.id };
  throw new OstrelError('conflict', `Its quest "${quest.title}" is closed; reopen the quest first.`, { details });
}

function requireParent({ tasks }: Services, id: string): Task {
  return tasks.repo.get(id) ?? refuseOn(id, 'not_found', 'Quest not found.');
}

function checkOpen(quest: Task): void {
  if (isClosedStatus(quest.status)) refuseOn(quest.id, 'conflict', 'That quest is closed; reopen it first.');
}
