import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { inTab, ofBrowser, placeFields, readIn } from './tool-parts.ts';

const tab = is.text(84).maybe();

export const tabsTool = defineTool({
  name: 'browser.tabs',
  description: 'Lists the open tabs and recent downloads, closes one or switches to one of mine.',
  onlyHere: ({ host }) =>
    host.sideBrowser &&
    "In chat and global I also see that space's tabs on the person's other PCs – what the people there have open.",
  fields: { close: tab, activate: tab, where: placeFields.where },
  category: 'read',
  ...ofBrowser,
  needs: inTab,
  describe: ({ close }) => reversibleEffect(close ? `Close tab ${close}` : 'List browser tabs'),
  async run({ where, ...wish }, context) {
    const choice = { where, tab: wish.close ?? wish.activate };
    const { lines, structured } = await readIn(context, choice, (place) => place.tabs(wish));
    return { ...textResult(lines.join('\n')), structured };
  },
});
