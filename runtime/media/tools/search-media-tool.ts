import { is } from '../../../common/fields/is.ts';
import { mediaKinds } from '../../../common/records/media-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { requireToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { shownPart, skipField } from '../../tools/list-part.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { jsonResult, withLine } from '../../tools/tool-result.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { mediaInfo } from '../library/tool-media.ts';
import { namesNote } from './tool-basics.ts';

export const searchMediaTool = defineTool({
  name: 'media.search',
  description: 'Finds stored images, recordings, videos and documents by name, description or tags.',
  fields: {
    query: is.text(200).maybe(),
    kind: is.oneOf(mediaKinds).maybe(),
    chatId: is.text().maybe().about('One chat; default all of mine.'),
    limit: is.integer(1, 50).maybe(),
    ...skipField,
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: ({ query, chatId }) => reversibleEffect(`Search media${query ? ` "${cutText(query, 60)}"` : ''}`, chatId),
  run(args, context) {
    const { query, kind, chatId, limit = 20, skip } = args;
    const conversationId = chatId ? requireToolChat(context, chatId) : undefined;
    const viewer = { kind: 'agent', id: context.agent.id };
    const view = colleagueView(context.services, context.runId);
    const { library } = context.services.media;
    const found = seenPart(
      (part) => library.list({ text: query, kind, conversationId, ...part }, viewer),
      (entry) => (!view || view.seesFile(entry.fileId) ? entry : undefined),
      { skip, limit: limit + 1 },
    );
    const { items, rest } = shownPart({ tool: 'media.search', args }, found, limit);
    return withLine(jsonResult({ note: namesNote, count: items.length, items: items.map(mediaInfo) }), rest);
  },
});
