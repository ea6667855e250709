import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { maxTopicChars, richAnswerGuide } from './rich-answer-guide.ts';

export const uiHelpTool = defineTool({
  name: 'ui.help',
  description: 'Explains rich answer blocks – charts, tables, mini-apps, mermaid – with examples.',
  direct: ['always'],
  fields: { topic: is.text(maxTopicChars).about('"blocks" (overview), "app", "mermaid" or a ```ui block type.') },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ topic }) => reversibleEffect(`Read the rich-answer guide for ${topic.trim()}`),
  run: ({ topic }) => richAnswerGuide(topic),
});
