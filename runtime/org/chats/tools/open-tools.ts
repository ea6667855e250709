import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId, isOtherHuman, isPersonId } from '../../../../common/ids.ts';
import type { ChatSettings } from '../../../../common/records/conversation.ts';
import { displayNameOf, guestsStandApart, memberIdList, toolChatTitle } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { isAgentMemberId, requireMemberIds, spacesCheck } from '../../../tools/resolve-members.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { chatBlockTarget } from '../../chat-blocks/chat-block-target.ts';
import { directChatIdOf, openDirectChat } from '../direct/open-direct-chat.ts';
import { setChatParent } from '../sub-chats.ts';
import { memberListField } from './chat-fields.ts';

const newChatFields = {
  title: is.text(120).maybe(),
  members: memberListField.maybe().about('Agent ids, "human", per_… ids or names.'),
  room: is.boolean.maybe().about('A standalone voice room, shown on Calls instead of the chat list.'),
  hidden: is.boolean.maybe().about("Not in the person's chat list."),
  parent: filledText(64).maybe().about('A chat of mine to put it under.'),
};

export const createChatTool = defineTool({
  name: 'chat.create',
  description:
    'Opens a group chat that I lead and returns its id. With "human" it includes the person; without, it is a room of us agents the person can look into. For two of us I use chat.direct.',
  fields: newChatFields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedToGuests: guestsStandApart,
  refusedNow(context, args) {
    checkNewChat(context, args);
    return undefined;
  },
  reaches: ({ members }, context) => ({ people: requireMemberIds(context, memberIdList({ members })) }),
  describe: ({ title = '' }) => reversibleEffect(`Create chat ${title.trim()}`.trim()),
  run(args, context) {
    const { services, agent } = context;
    const { title = '', room, hidden, parent } = args;
    const { others, direct } = checkNewChat(context, args);
    if (direct) return openDefaultDirect(context, direct);
    const settings = dropUndefined({ hiddenFromList: hidden || undefined, room: room || undefined });
    const chatId = createLedChat(context, title, others, settings);
    try {
      if (parent) setChatParent(services, chatId, parent.trim(), agent.id);
    } catch (error) {
      return { ok: true, chatId, note: `The chat is open on top: ${errorText(error)}` };
    }
    return openedChat(context, chatId);
  },
});

export const directChatTool = defineTool({
  name: 'chat.direct',
  description:
    'Opens my 1:1 chat with an agent, the person or a colleague and returns its id. Without topic I get our one default 1:1; it stays two.',
  direct: ['always'],
  fields: {
    with: filledText(200).about('Agent id, "human", per_… id or a name.'),
    topic: filledText(120).maybe().about('A new chat of us two about this.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedToGuests: guestsStandApart,
  refusedNow(context, args) {
    checkDirect(context, args);
    return undefined;
  },
  reaches: ({ with: named }, context) => ({ people: requireMemberIds(context, memberIdList({ members: [named] })) }),
  describe: ({ with: other, topic }, context) =>
    reversibleEffect(
      `1:1 chat with ${isPersonId(other) ? displayNameOf(context, other) : other}${topic ? ` about "${topic}"` : ''}`,
    ),
  run(args, context) {
    const { topic = '' } = args;
    const other = checkDirect(context, args);
    return topic.trim()
      ? openedChat(context, createLedChat(context, topic, [other]))
      : openDefaultDirect(context, other);
  },
});

/** `direct`: the only other member, where no more than their 1:1 is wanted. */
function checkNewChat(
  context: ToolContext,
  { title = '', members, room, hidden, parent }: ReadOf<typeof newChatFields>,
): { others: string[]; direct?: string } {
  const others = requireMemberIds(context, memberIdList({ members })).filter((id) => id !== context.agent.id);
  const [first, second] = others;
  if (!title.trim()) {
    if (!first) {
      throwBadRequest('Nothing was created: name at least one member besides myself, or a title for a room of my own.');
    }
    if (!second && !hidden && !parent && !room) return { others, direct: checkDirect(context, { with: first }) };
  }
  checkSpaces(context, others, 'Nothing was created.');
  return { others };
}

function checkDirect(context: ToolContext, { with: named, topic = '' }: { with: string; topic?: string }): string {
  const { services, agent } = context;
  const [other] = requireMemberIds(context, memberIdList({ members: [named] }));
  if (!other || other === agent.id) throwBadRequest('Choose someone else: a 1:1 is with another member.');
  const isThere = !topic.trim() && directChatIdOf(services, agent.id, other);
  if (!isThere) checkSpaces(context, [other], 'Nothing was opened.');
  return other;
}

function openDefaultDirect(context: ToolContext, other: string) {
  const { services, agent } = context;
  return openedChat(context, directChatIdOf(services, agent.id, other) ?? openDirectChat(services, agent.id, other));
}

function checkSpaces(context: ToolContext, others: string[], refusalStart: string): void {
  const problem = spacesCheck(context, [], [context.agent.id, ...others]);
  if (problem) throwBadRequest(`${refusalStart} ${problem}`);
}

function createLedChat({ services, agent }: ToolContext, title: string, others: string[], settings?: ChatSettings) {
  return services.chats.create({
    title,
    agentIds: [agent.id, ...others.filter(isAgentMemberId)],
    humans: others.includes(humanId),
    people: others.filter(isOtherHuman),
    createdBy: agent.id,
    lead: agent.id,
    settings,
  }).id;
}

function openedChat(context: ToolContext, chatId: string) {
  const { services, agent, runId } = context;
  const { chats } = services;
  // A turn for a colleague may find a chat that it must not write into.
  const target = runId ? chatBlockTarget(services, { agentId: agent.id, runId }, chatId) : {};
  const title = toolChatTitle(context, chats.require(chatId), chats.members(chatId));
  return dropUndefined({ ok: true, chatId, title, note: 'refusal' in target ? target.refusal : undefined });
}
