import { is } from '../../../../common/fields/is.ts';
import type { Message } from '../../../../common/records/message.ts';
import { cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { shownPart, skipField } from '../../../tools/list-part.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import type { Shown } from '../../../turns/reader/turn-reader.ts';
import { seenPart } from '../../../visibility/seen-part.ts';
import type { LineContext } from '../../agent-texts/lines/line-context.ts';
import { lineContext } from '../../agent-texts/lines/line-context.ts';
import { messageLines } from '../../agent-texts/lines/message-lines.ts';

const maxSnippetChars = 400;
const noLineThere = 'No line there has all these words.';
/** Else the agent would tell the person that nobody ever said it. */
const noLineOfMine =
  'No line of my chats has all these words. What was said in chats that I am not in, only their members find.';

export const searchChatsTool = defineTool({
  name: 'chat.search',
  description: 'Searches the messages of all my chats; each hit comes back as its chat line.',
  fields: {
    query: filledText(),
    chatId: is.text().maybe().about('One chat; default all of mine.'),
    limit: is.integer(1, 50).maybe(),
    ...skipField,
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ query }) => reversibleEffect(`Search chats for "${cutText(query, 60)}"`),
  run(args, context) {
    const { query, chatId, limit = 10, skip } = args;
    const { services, agent, reader } = context;
    const conversationId = chatId ? requireToolChat(context, chatId) : undefined;
    const as = lineContext(services, agent.id, reader);
    // Some may be closed to the colleague whom the turn is for, or to a hosted model.
    const found = seenPart(
      (part) => services.chats.search(query, { conversationId, memberId: agent.id, ...part }),
      ({ message, snippet }) => (reader.seesLine(message) ? hitLine(as, message, snippet) : undefined),
      { skip, limit: limit + 1 },
    );
    const { items, rest } = shownPart({ tool: 'chat.search', args }, found, limit);
    return asLines([...items, rest]) || (chatId ? noLineThere : noLineOfMine);
  },
});

function hitLine(reader: LineContext, message: Shown<Message>, snippet: string): string {
  const body = cutText(snippet, maxSnippetChars);
  const shown = { ...message, body, attachments: [], meta: { ...message.meta, marks: undefined } };
  return messageLines(reader, [shown]).lines[0] ?? `${message.conversationId} #${message.seq} ${oneLine(body)}`;
}
