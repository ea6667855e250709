import { isDirectChat } from '../../../../../common/chats/direct-pair.ts';
import { replyModeOf } from '../../../../../common/chats/reply-modes.ts';
import { throwBadRequest } from '../../../../../common/errors.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import type { Conversation, ReplyMode } from '../../../../../common/records/conversation.ts';
import { requireToolChat } from '../../../../tools/chat-context.ts';
import type { ToolContext } from '../../../../tools/tool-context.ts';
import { setReplyMode } from '../../../delivery/set-reply-mode.ts';
import { checkChatParent, setChatParent } from '../../sub-chats.ts';
import type { StepPlan } from './step.ts';
import { leadsOrStarted, refuseStep } from './step.ts';

const replyWords: Record<ReplyMode, string> = {
  auto: 'when the lead or a pick decides',
  mentions: 'only when @mentioned',
  all: 'to every message',
};

export function renameStep(context: ToolContext, chat: Conversation, given: string): StepPlan {
  if (chat.settings.mailboxes) refuseStep('This chat is called after its mailbox.');
  if (!leadsOrStarted(context, chat)) refuseStep("Only this chat's lead or creator can rename it.");
  const namedBy = chat.settings.namedBy ?? (chat.titleNamed ? chat.createdBy : undefined);
  if (namedBy === humanId) refuseStep('The person named this chat; only they rename it.');
  const title = given.trim() || refuseStep('Give the chat a name.');
  if (title === chat.title) return 'The chat already has this name.';
  return () => {
    context.services.chats.update(chat.id, { title }, context.agent.id);
    return { title };
  };
}

export function parentStep(context: ToolContext, chat: Conversation, parentId: string): StepPlan {
  const { services, agent } = context;
  const top = parentId.trim() ? requireToolChat(context, parentId.trim()) : null;
  checkChatParent(services, chat.id, top, agent.id);
  return () => ({ parentId: setChatParent(services, chat.id, top, agent.id).settings.parentId ?? null });
}

export function replyModeStep(context: ToolContext, chat: Conversation, replyMode: ReplyMode): StepPlan {
  const { services, agent } = context;
  if (replyModeOf(chat.settings, agent.id) === replyMode) return `My reply mode here is "${replyMode}" already.`;
  return () => {
    setReplyMode(services, chat.id, agent.id, replyMode, agent.id);
    postNote(context, chat, `${agent.name} answers here ${replyWords[replyMode]}`, { replyMode });
    return { replyMode };
  };
}

export function archiveStep(context: ToolContext, chat: Conversation): StepPlan {
  const { services, agent } = context;
  const members = services.chats.members(chat.id);
  if (isDirectChat(chat)) throwBadRequest('A default 1:1 stays: it is the one chat of its pair.');
  if (members.some(({ kind, memberId }) => kind !== 'agent' && memberId !== humanId)) {
    throwBadRequest(
      'Colleagues or outside members are in this chat (they could not write here any more): only the person archives it.',
    );
  }
  if (services.chats.isMember(chat.id, humanId) && chat.createdBy !== agent.id) {
    throwBadRequest('The person is in this chat and I did not start it: only they archive it.');
  }
  if (chat.archivedAt !== undefined) return 'This chat is archived already.';
  return () => {
    services.chats.archive(chat.id);
    postNote(context, chat, `Archived by ${agent.name}`, { archived: true });
    return { archived: true };
  };
}

function postNote({ services, agent }: ToolContext, chat: Conversation, text: string, details: JsonObject): void {
  services.chats.status(chat.id, { type: 'note', text, details: { ...details, by: agent.id } }, { authorId: agent.id });
}
