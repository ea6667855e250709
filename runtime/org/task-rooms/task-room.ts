// A task's room is the chat that has the id of its quest, or of the task itself when it sits in none.

import { throwNotFound } from '../../../common/errors.ts';
import { humanId, isPersonId, systemId } from '../../../common/ids.ts';
import { originChatId } from '../../../common/origin.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Task } from '../../../common/records/task.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import type { RoomMembersNeeds } from './room-members.ts';
import { syncTaskRoomMembers, taskAgents, taskPeople, taskRoomAgents } from './room-members.ts';

export type TaskRoomNeeds = RoomMembersNeeds & Pick<Services, 'db'>;

/** The room of a task, made or brought up to date. A colleague or agent who asks joins it; the owner reads it anyway. */
export function ensureTaskRoom(services: TaskRoomNeeds, taskId: string, actor = systemId): Conversation {
  const task = requireTask(services, taskId);
  if (isPersonId(actor) && !colleagueCanSeeTask(services.db, actor, task)) throwNotFound('Task', { taskId });
  const root = task.parentId ? requireTask(services, task.parentId) : task;

  const steps = root === task ? [] : [task];
  const humans = [root, ...steps].flatMap((work) => taskPeople(services, work));
  if (isPersonId(actor)) humans.push(actor);
  const rootAgents = taskRoomAgents(services, root, actor);
  const agentIds = [...rootAgents, ...steps.flatMap((step) => taskAgents(services, step))];
  const [lead] = rootAgents;

  if (services.chats.get(root.id)) {
    syncTaskRoomMembers(services, root.id, [...humans, ...agentIds], lead, actor);
    return services.chats.require(root.id);
  }
  return services.chats.create({
    id: root.id,
    agentIds,
    people: humans.filter(isPersonId),
    humans: humans.includes(humanId) || humans.length + agentIds.length === 0,
    createdBy: actor,
    lead,
    spaceId: taskSpaceOf(services, root),
    settings: { history: 'full' },
  });
}

/** For callers that go on without a room. */
export function taskRoomIdFor(services: Services, task: Task, caller = systemId): string | undefined {
  const make = () => ensureTaskRoom(services, task.id, caller).id;
  return guarded(services.log, "the task's room was not made", make, { taskId: task.id });
}

/** The chats in which work on a task shows: its room, and where it was asked for. */
export function chatsOfTask({ tasks }: Pick<Services, 'tasks'>, taskId: string): string[] {
  const task = tasks.repo.get(taskId);
  return [task?.parentId ?? taskId, originChatId(task?.origin) ?? []].flat();
}

export function isTaskId({ tasks }: Services, id: string): boolean {
  return tasks.repo.get(id) !== undefined;
}

export function taskSpaceOf({ chats }: Pick<Services, 'chats'>, task: Task): string | undefined {
  return task.spaceId ?? (task.conversationId ? chats.get(task.conversationId)?.spaceId : undefined);
}

function requireTask({ tasks }: Pick<Services, 'tasks'>, taskId: string): Task {
  return tasks.repo.get(taskId) ?? throwNotFound(`Task ${taskId}`, { taskId });
}
