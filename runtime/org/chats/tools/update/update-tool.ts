import { isDirectChat } from '../../../../../common/chats/direct-pair.ts';
import { replyModeOf } from '../../../../../common/chats/reply-modes.ts';
import { OstrelError, throwBadRequest } from '../../../../../common/errors.ts';
import type { ReadOf } from '../../../../../common/fields/fields.ts';
import { is } from '../../../../../common/fields/is.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { type Conversation, type ReplyMode, replyModes } from '../../../../../common/records/conversation.ts';
import type { StatusDetails } from '../../../../../common/records/message.ts';
import { contextChatId, memberIdList, requireToolChat } from '../../../../tools/chat-context.ts';
import { defineTool } from '../../../../tools/define-tool.ts';
import { resolveMemberIds } from '../../../../tools/resolve-members.ts';
import type { ToolContext } from '../../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../../tools/tool-effect.ts';
import { filledText } from '../../../../tools/tool-fields.ts';
import { refusedAfter } from '../../../../tools/tool-result.ts';
import { setReplyMode } from '../../../delivery/set-reply-mode.ts';
import { checkChatParent, setChatParent } from '../../sub-chats.ts';
import { chatIdField, memberListField } from '../chat-fields.ts';
import { addStep, leadStep, leaveStep, removeStep } from './member-steps.ts';
import { leadsOrStarted, refuseStep, type StepPlan, StepRefusal } from './step.ts';

const fields = {
  chatId: chatIdField,
  title: filledText(120).maybe().about('A new name, for a chat I lead or started.'),
  add: memberListField
    .schema({ minItems: 1 })
    .maybe()
    .about('Agents or colleagues, by id or name, who read along from now on; a 1:1 stays two.'),
  remove: memberListField
    .schema({ minItems: 1 })
    .maybe()
    .about('Members who go: agent ids, "human", per_… or external member ids.'),
  lead: filledText()
    .maybe()
    .about(
      'The agent in the chat who leads it from now on: it answers lines addressed to nobody and picks owners for its team tasks.',
    ),
  parentId: is.text(64).maybe().about('Another chat of mine this one sits under (one level); "" puts it back on top.'),
  replyMode: is
    .oneOf(replyModes)
    .maybe()
    .about(
      'How I answer group lines that mention nobody: auto, the lead or a pick decides; mentions, only when mentioned; all, every one. A 1:1 always reaches me.',
    ),
  archive: is.boolean
    .maybe()
    .about(
      "true takes a chat I started out of the person's list; work goes on there, and an important line or a mention of the person brings it back.",
    ),
  leave: is.boolean.maybe().about('true: I leave the chat; its lines no longer reach me.'),
};

const replyWords: Record<ReplyMode, string> = {
  auto: 'when the lead or a pick decides',
  mentions: 'only when @mentioned',
  all: 'to every message',
};

interface Step {
  label: string;
  inAppChats: boolean;
  plan(context: ToolContext, chat: Conversation): StepPlan;
}

export const updateChatTool = defineTool({
  name: 'chat.update',
  description:
    "Changes a chat I am in: its name, who is in it, its lead, the chat it sits under, how I answer there, whether it shows in the person's list, or I leave. I name only what changes; the answer says what was done.",
  fields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedNow(context, args) {
    const [first] = namedSteps(args);
    if (!first) return 'Name what changes: title, add, remove, lead, parentId, replyMode, archive or leave.';
    const chatId = requireToolChat(context, args.chatId);
    try {
      // The others may need what it does.
      planStep(context, chatId, first);
    } catch (error) {
      return refusalOf(error);
    }
    return undefined;
  },
  reaches({ chatId, add }, context) {
    const joining = resolveMemberIds(context, memberIdList({ members: add }));
    return { chats: [requireToolChat(context, chatId)], people: Array.isArray(joining) ? joining : [] };
  },
  describe: ({ chatId, leave }, context) =>
    reversibleEffect(leave ? 'Update chat (leave)' : 'Update chat', chatId ?? contextChatId(context)),
  run(args, context) {
    const chatId = requireToolChat(context, args.chatId);
    const done: string[] = [];
    const notes: string[] = [];
    const changes: JsonObject = {};
    for (const step of namedSteps(args)) {
      try {
        const take = planStep(context, chatId, step);
        if (typeof take === 'string') notes.push(take);
        else {
          Object.assign(changes, take());
          done.push(step.label);
        }
      } catch (error) {
        return refusedAfter(done, refusalOf(error));
      }
    }
    const note = notes.join(' ');
    return done.length > 0 ? { ok: true, chatId, ...changes, ...(note && { note }) } : note;
  },
});

function namedSteps(args: ReadOf<typeof fields>): Step[] {
  const step = <Value>(
    label: string,
    value: Value | undefined,
    plan: (context: ToolContext, chat: Conversation, value: Value) => StepPlan,
    inAppChats = false,
  ): Step[] =>
    value === undefined || value === false
      ? []
      : [{ label, inAppChats, plan: (context, chat) => plan(context, chat, value) }];
  return [
    ...step('renamed', args.title, renameStep),
    ...step('added', args.add, addStep),
    ...step('lead handed on', args.lead, leadStep),
    ...step('removed', args.remove, removeStep),
    ...step('moved', args.parentId, parentStep, true),
    ...step('reply mode set', args.replyMode, replyModeStep),
    ...step('archived', args.archive, archiveStep),
    ...step('left', args.leave, leaveStep, true),
  ];
}

function planStep(context: ToolContext, chatId: string, step: Step): StepPlan {
  const chat = context.services.chats.require(chatId);
  if (!chat.settings.system || step.inAppChats) return step.plan(context, chat);
  return refuseStep('This chat belongs to the app: its members, name, lead and place in the list stay as they are.');
}

function refusalOf(error: unknown): string {
  if (error instanceof StepRefusal) return error.message;
  if (error instanceof OstrelError) return `Nothing was changed. ${error.message}`;
  throw error;
}

function renameStep(context: ToolContext, chat: Conversation, given: string): StepPlan {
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

function parentStep(context: ToolContext, chat: Conversation, parentId: string): StepPlan {
  const { services, agent } = context;
  const top = parentId.trim() ? requireToolChat(context, parentId.trim()) : null;
  checkChatParent(services, chat.id, top, agent.id);
  return () => ({ parentId: setChatParent(services, chat.id, top, agent.id).settings.parentId ?? null });
}

function replyModeStep(context: ToolContext, chat: Conversation, replyMode: ReplyMode): StepPlan {
  const { services, agent } = context;
  if (replyModeOf(chat.settings, agent.id) === replyMode) return `My reply mode here is "${replyMode}" already.`;
  return () => {
    setReplyMode(services, chat.id, agent.id, replyMode, agent.id);
    postNote(context, chat, `${agent.name} answers here ${replyWords[replyMode]}`, { replyMode });
    return { replyMode };
  };
}

function archiveStep(context: ToolContext, chat: Conversation): StepPlan {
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

function postNote({ services, agent }: ToolContext, chat: Conversation, text: string, details: StatusDetails): void {
  services.chats.status(chat.id, { type: 'note', text, details: { ...details, by: agent.id } }, { authorId: agent.id });
}
