import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';
import { displayNameOf, toolChatTitle } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { isOwnersAlone, strangersReached } from '../../../visibility/whom-it-reaches.ts';

const maxListed = 100;

export const listChatsTool = defineTool({
  name: 'chat.list',
  description:
    "Lists the chats I am in, with id, title, members and open tasks. archived: off the person's list, work goes on; direct: my default 1:1; parentId: the chat above.",
  fields: { search: is.text().maybe().about('Words of the title.') },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('List chats'),
  run({ search }, context) {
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
    return (
      services.chats
        .list({ forMember: agent.id, includeHidden: true, search })
        .filter((chat) => reads(chat) || (!search && isFree(chat)))
        .filter(({ id }) => context.reader.chats([{ id }]).length > 0)
        .slice(0, maxListed)
        // The agent may ask its colleagues there, whatever they talk about with the owner.
        .map((chat) => listedChat(context, reads(chat) ? chat : { ...chat, title: '' }))
    );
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
    direct: (settings.direct && settings.directPair?.includes(context.agent.id)) || undefined,
    members: members
      .filter(({ leftAt }) => leftAt === undefined)
      .map(({ memberId }) => (memberId === humanId ? humanId : `${displayNameOf(context, memberId)} (${memberId})`)),
  });
}
