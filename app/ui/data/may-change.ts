import { fateOnMembersPc } from '../../../common/methods/members-pc.ts';
import type { Method } from '../../../common/methods/methods.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import { type SharedPath, sayOfMember } from '../../../common/records/shared-columns.ts';
import type { Task } from '../../../common/records/task.ts';
import { canCall, session } from '../foundation/link/session.ts';

/** Whether the person sees it as a colleague: on a device of the company, or on their own PC, where it is a view. */
export function seesAsColleague({ ofCompany }: Pick<Task | ChatSummary, 'ofCompany'>): boolean {
  return ofCompany === true || session.value?.kind === 'person';
}

/** Whether the person may call that here for the record. Whatever a page offers to do with a chat or task asks this. */
export function mayCall({ ofCompany }: Pick<Task | ChatSummary, 'ofCompany'>, method: Method): boolean {
  return canCall(method) && !(ofCompany && fateOnMembersPc(method) === 'never');
}

export function mayChangeChat(chat: Pick<ChatSummary, 'ofCompany'>, path: SharedPath<'conversations'>): boolean {
  return mayCall(chat, 'chats.update') && !(chat.ofCompany && sayOfMember('conversations', path) === 'company');
}

export function mayChangeTask(task: Pick<Task, 'ofCompany'>, path: SharedPath<'tasks'>): boolean {
  return mayCall(task, 'tasks.update') && !(task.ofCompany && sayOfMember('tasks', path) === 'company');
}
