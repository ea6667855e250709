import { isDirectChat } from '../../../../../common/chats/direct-pair.ts';
import { agentIdsOf } from '../../../../../common/chats/members.ts';
import { throwBadRequest } from '../../../../../common/errors.ts';
import { humanId, isPersonId } from '../../../../../common/ids.ts';
import { originChatId } from '../../../../../common/origin.ts';
import type { Conversation, Member } from '../../../../../common/records/conversation.ts';
import type { Task } from '../../../../../common/records/task.ts';
import { capitalized } from '../../../../../common/text/cut-text.ts';
import { displayNameOf, memberIdList } from '../../../../tools/chat-context.ts';
import { resolveMemberIds, spacesCheck } from '../../../../tools/resolve-members.ts';
import type { ToolContext } from '../../../../tools/tool-context.ts';
import type { MemberChanges } from '../../member-changes.ts';
import { directChatLimitText } from '../../member-changes.ts';
import type { StepPlan } from './step.ts';
import { leadsOrStarted, refuseStep } from './step.ts';

export function addStep(context: ToolContext, chat: Conversation, members: string[]): StepPlan {
  const add = resolveMemberIds(context, memberIdList({ members }));
  if (!Array.isArray(add)) refuseStep(add.refused);
  if (add.length === 0) refuseStep('Name the members to add.');
  const current = context.services.chats.members(chat.id).map(({ memberId }) => memberId);
  const joining = add.filter((id) => !current.includes(id));
  const refusal = joinRefusal(context, chat, joining) ?? spacesCheck(context, current, joining);
  return refusal ? throwBadRequest(refusal) : changeMembers(context, chat, { add });
}

export function leadStep(context: ToolContext, chat: Conversation, named: string): StepPlan {
  const { services, agent } = context;
  const { chats } = services;
  if (chats.lead(chat.id) !== agent.id) refuseStep("Only this chat's current lead can hand the lead on.");
  const lead = memberNamed(context, chat, named);
  if (lead === agent.id) return 'I lead this chat already.';
  if (!agentIdsOf(chats.members(chat.id)).includes(lead)) {
    refuseStep(`${lead} is not an agent in this chat. I add them first (add).`);
  }
  return () => {
    chats.setMembers(chat.id, { lead }, agent.id);
    return { lead };
  };
}

export function removeStep(context: ToolContext, chat: Conversation, members: string[]): StepPlan {
  const remove = memberIdList({ members }).map((named) => memberNamed(context, chat, named));
  if (remove.length === 0) refuseStep('Name the members to remove.');
  const current = context.services.chats.members(chat.id);
  for (const id of remove) {
    const member = current.find(({ memberId }) => memberId === id);
    const refusal = member ? removalRefusal(context, chat, member) : `${id} is not a member of this chat.`;
    if (refusal) throwBadRequest(refusal);
  }
  return changeMembers(context, chat, { remove });
}

export function leaveStep(context: ToolContext, chat: Conversation): StepPlan {
  const leave = changeMembers(context, chat, { remove: [context.agent.id] });
  return () => {
    leave();
    return { left: true };
  };
}

/** Whoever left the organisation is still a member, by the id alone. */
function memberNamed(context: ToolContext, { id }: Conversation, named: string): string {
  if (context.services.chats.isMember(id, named)) return named;
  const found = resolveMemberIds(context, [named]);
  return Array.isArray(found) ? (found[0] ?? named) : refuseStep(found.refused);
}

function changeMembers({ services, agent }: ToolContext, chat: Conversation, changes: MemberChanges) {
  return () => ({ members: services.chats.setMembers(chat.id, changes, agent.id).map(({ memberId }) => memberId) });
}

function joinRefusal(context: ToolContext, chat: Conversation, joining: string[]): string | undefined {
  if (joining.includes(humanId)) {
    return 'The person is not added to rooms: what they should know I tell them in my 1:1 with them, and a discussion with them I open as a group with chat.create (members: ["human", …]).';
  }
  if (isDirectChat(chat) && joining.length > 0) return directChatLimitText(context.agent.id);
  if (!joining.some(isPersonId) || chat.createdBy === context.agent.id) return undefined;
  return `${displayNameOf(context, chat.createdBy)} started this chat and brings colleagues into it; I ask them, or I start a group with chat.create (members …).`;
}

function removalRefusal(context: ToolContext, chat: Conversation, member: Member): string | undefined {
  const { services, agent } = context;
  const { memberId, kind, role } = member;
  if (memberId === agent.id) return undefined;
  const name = memberId === humanId ? 'the person' : displayNameOf(context, memberId);
  if (kind === 'external') {
    return services.chats.lead(chat.id) === agent.id ? undefined : "Only this chat's lead removes external members.";
  }
  if (kind === 'human') {
    if (!services.agents.get(chat.createdBy) || role === 'owner') {
      return `${capitalized(name)} stays in this chat: only a chat an agent started can lose them.`;
    }
    return leadsOrStarted(context, chat) ? undefined : `Only this chat's lead or creator can take ${name} out.`;
  }
  if (!leadsOrStarted(context, chat) && !services.agents.canManage(agent.id, memberId)) {
    return `Only this chat's lead or creator, or a manager of ${name}, can remove them.`;
  }
  const owned = services.tasks.repo.openFor(memberId).filter((task) => belongsTo(task, chat.id)).length;
  if (owned === 0) return undefined;
  return owned === 1
    ? `${name} still owns an open task here – hand it on first (tasks.update for).`
    : `${name} still owns ${owned} open tasks here – hand them on first (tasks.update for).`;
}

function belongsTo({ id, parentId, conversationId, origin }: Task, chatId: string): boolean {
  return [id, parentId, conversationId, originChatId(origin)].includes(chatId);
}
