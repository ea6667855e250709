import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';
import { displayNameOf, toolChatTitle } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { shownPart, skipField } from '../../../tools/list-part.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { jsonResult, withLine } from '../../../tools/tool-result.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { isOwnersAlone, strangersReached } from '../../../visibility/whom-it-reaches.ts';
import { chatSettingWords } from '../../agent-texts/chat-setting-words.ts';

const maxListed = 100;

export const listChatsTool = defineTool({
  name: 'chat.list',
  description:
    "Lists the chats I am in, with id, title, members and open tasks. archived: off the person's list, work goes on; direct: my default 1:1; parentId: the chat above.",
  fields: { search: is.text().maybe().about('Words of the title.'), ...skipField },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('List chats'),
  run(args, context) {
    const { search, skip } = args;
    const { services, agent, runId } = context;
    const view = colleagueView(services, runId);
    const reads = ({ id }: ChatSummary) => !view || view.readsFrom(id) !== undefined;
    const isHidden = ({ memberId }: Member) => {
      const member = services.agents.get(memberId);
      return member !== undefined && view?.seesAgent(member) === false;
    };
    const isFree = ({ id, members }: ChatSummary) =>
      !isOwnersAlone(services, runId, id) &&
      strangersReached(services, runId, { chats: [id] }).length === 0 &&
      !members.some(isHidden);
    const found = services.chats
      .list({ forMember: agent.id, includeHidden: true, search })
      .filter((chat) => reads(chat) || (!search && isFree(chat)))
      .filter(({ id }) => context.reader.chats([{ id }]).length > 0)
      .slice(skip);
    const { items, rest } = shownPart({ tool: 'chat.list', args }, found, maxListed);
    // The agent may ask its colleagues there, whatever they talk about with the owner.
    const listed = items.map((chat) => listedChat(context, reads(chat) ? chat : { ...chat, title: '' }));
    return withLine(jsonResult(listed), rest);
  },
});

function listedChat(context: ToolContext, chat: ChatSummary) {
  const { id, lastSeq, openTasks, settings, archivedAt, members } = chat;
  return dropUndefined({
    id,
    title: toolChatTitle(context, chat, members),
    lastSeq,
    openTasks,
    parentId: settings.parentId,
    archived: archivedAt !== undefined || undefined,
    means: chatSettingWords(chat) || undefined,
    direct: (settings.direct && settings.directPair?.includes(context.agent.id)) || undefined,
    members: members
      .filter(({ leftAt }) => leftAt === undefined)
      .map(({ memberId }) => (memberId === humanId ? humanId : `${displayNameOf(context, memberId)} (${memberId})`)),
  });
}
