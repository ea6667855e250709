import { is } from '../../../common/fields/is.ts';
import { mediaKinds } from '../../../common/records/media-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { requireToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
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
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: ({ query, chatId }) => reversibleEffect(`Search media${query ? ` "${cutText(query, 60)}"` : ''}`, chatId),
  run({ query, kind, chatId, limit = 20 }, context) {
    const conversationId = chatId ? requireToolChat(context, chatId) : undefined;
    const viewer = { kind: 'agent', id: context.agent.id };
    const view = colleagueView(context.services, context.runId);
    const rows = context.services.media.library
      .list({ text: query, kind, conversationId, limit }, viewer)
      .filter(({ fileId }) => !view || view.seesFile(fileId));
    return { note: namesNote, count: rows.length, items: rows.map(mediaInfo) };
  },
});
