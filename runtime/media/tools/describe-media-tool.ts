import { is } from '../../../common/fields/is.ts';
import { mediaLimits } from '../../../common/records/media-entry.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { mediaForTool, mediaInfo } from '../library/tool-media.ts';
import { fileIdField, mediaEffect } from './tool-basics.ts';

export const describeMediaTool = defineTool({
  name: 'media.describe',
  description:
    'Saves a description and tags for a stored file. What I describe when I see it – a picture, a screenshot, a recording – media.search finds later.',
  fields: {
    fileId: fileIdField,
    description: filledText(mediaLimits.descriptionChars).about(
      'What it shows, visible text, style, purpose; people by role.',
    ),
    tags: is.list(filledText(mediaLimits.tagChars), mediaLimits.tags).maybe(),
  },
  category: 'write_local',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  describe: ({ fileId }) => mediaEffect('Describe media', fileId),
  run({ fileId, description, tags }, context) {
    const found = mediaForTool(context, fileId, 'describe');
    if ('refused' in found) return found.refused;
    if (!description.trim()) return errorResult('Write a description.');
    const { fileId: id, conversationId, name } = found.info;
    const row = found.media.describe(id, { description, tags }, context.agent.id);
    return { ok: true, media: mediaInfo({ ...row, conversationId, name }) };
  },
});
