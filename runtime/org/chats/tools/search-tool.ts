import { is } from '../../../../common/fields/is.ts';
import type { Message } from '../../../../common/records/message.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { hearsHomeWords } from '../../../models/home/home-notes.ts';
import { isNearbyLine } from '../../../models/home/nearby-line.ts';
import { requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import type { LineContext } from '../../agent-texts/lines/line-context.ts';
import { lineContext } from '../../agent-texts/lines/line-context.ts';
import { messageLines } from '../../agent-texts/lines/message-lines.ts';

const maxSnippetChars = 400;
/** Of these, some may be closed to the colleague whom the turn is for, or to a hosted model. */
const maxSearched = 200;

export const searchChatsTool = defineTool({
  name: 'chat.search',
  description: 'Searches the messages of all my chats; each hit comes back as its chat line.',
  fields: {
    query: filledText(),
    chatId: is.text().maybe().about('One chat; default all of mine.'),
    limit: is.integer(1, 50).maybe(),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ query }) => reversibleEffect(`Search chats for "${cutText(query, 60)}"`),
  run({ query, chatId, limit = 10 }, context) {
    const { services, agent, runId } = context;
    const view = colleagueView(services, runId);
    const conversationId = chatId ? requireToolChat(context, chatId) : undefined;
    const reader = lineContext(services, agent.id);
    const isHosted = !hearsHomeWords(services, { agentId: agent.id, runId });
    const mayRead = (line: Message) =>
      (!view || view.reads(line)) && !(isHosted && isNearbyLine(services, agent.id, line));
    const found = services.chats.search(query, {
      conversationId,
      memberId: agent.id,
      limit: view || isHosted ? maxSearched : limit,
    });
    const hits = found.filter(({ message }) => mayRead(message)).slice(0, limit);
    return asLines(hits.map(({ message, snippet }) => hitLine(reader, message, snippet))) || 'No matches.';
  },
});

function hitLine(reader: LineContext, message: Message, snippet: string): string {
  const body = cutText(snippet, maxSnippetChars);
  const shown = { ...message, body, attachments: [], meta: { ...message.meta, marks: undefined } };
  return messageLines(reader, [shown]).lines[0] ?? `${message.conversationId} #${message.seq} ${oneLine(body)}`;
}
