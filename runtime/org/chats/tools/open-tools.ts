import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId, isOtherHuman, isPersonId } from '../../../../common/ids.ts';
import type { ChatSettings } from '../../../../common/records/conversation.ts';
import { displayNameOf, memberIdList, toolChatTitle } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { isAgentMemberId, requireMemberIds, spacesCheck } from '../../../tools/resolve-members.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { chatBlockTarget } from '../../chat-blocks/chat-block-target.ts';
import { directChatIdOf, openDirectChat } from '../direct/open-direct-chat.ts';
import { setChatParent } from '../sub-chats.ts';
import { memberListField } from './chat-fields.ts';

export const createChatTool = defineTool({
  name: 'chat.create',
  description:
    'Opens a group chat that I lead and returns its id. With "human" it includes the person; without, it is a room of us agents the person can look into. For two of us I use chat.direct.',
  fields: {
    title: is.text(120).maybe(),
    members: memberListField.maybe().about('Agent ids, "human", per_… ids or names.'),
    room: is.boolean.maybe().about('A standalone voice room, shown on Calls instead of the chat list.'),
    hidden: is.boolean.maybe().about("Not in the person's chat list."),
    parent: filledText(64).maybe().about('A chat of mine to put it under.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: ({ members }, context) => ({ people: requireMemberIds(context, memberIdList({ members })) }),
  describe: ({ title = '' }) => reversibleEffect(`Create chat ${title.trim()}`.trim()),
  run({ title = '', members, room, hidden, parent }, context) {
    const { services, agent } = context;
    const others = requireMemberIds(context, memberIdList({ members })).filter((id) => id !== agent.id);
    const [first, second] = others;
    if (!title.trim()) {
      if (!first) {
        throwBadRequest(
          'Nothing was created: name at least one member besides myself, or a title for a room of my own.',
        );
      }
      if (!second && !hidden && !parent && !room) return openDefaultDirect(context, first);
    }
    checkSpaces(context, others, 'Nothing was created.');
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
  reaches: ({ with: named }, context) => ({ people: requireMemberIds(context, memberIdList({ members: [named] })) }),
  describe: ({ with: other, topic }, context) =>
    reversibleEffect(
      `1:1 chat with ${isPersonId(other) ? displayNameOf(context, other) : other}${topic ? ` about "${topic}"` : ''}`,
    ),
  run({ with: named, topic = '' }, context) {
    const [other] = requireMemberIds(context, memberIdList({ members: [named] }));
    if (!other || other === context.agent.id) throwBadRequest('Choose someone else: a 1:1 is with another member.');
    if (!topic.trim()) return openDefaultDirect(context, other);
    checkSpaces(context, [other], 'Nothing was opened.');
    return openedChat(context, createLedChat(context, topic, [other]));
  },
});

function openDefaultDirect(context: ToolContext, other: string) {
  const { services, agent } = context;
  const existing = directChatIdOf(services, agent.id, other);
  if (!existing) checkSpaces(context, [other], 'Nothing was opened.');
  return openedChat(context, existing ?? openDirectChat(services, agent.id, other));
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
