import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { inTab, ofBrowser, useOf } from './tool-parts.ts';

const tab = is.text(84).maybe();

export const tabsTool = defineTool({
  name: 'browser.tabs',
  description: 'Lists the open tabs and recent downloads, closes one or switches to one of mine.',
  fields: { close: tab, activate: tab },
  category: 'read',
  ...ofBrowser,
  needs: inTab,
  describe: ({ close }) => reversibleEffect(close ? `Close tab ${close}` : 'List browser tabs'),
  async run({ close, activate }, context) {
    const listed = await context.services.browsers.tabs(context.agent.id, { close, activate, use: useOf(context) });
    const tabs = listed.tabs.map(
      (open) => `- ${open.tab}${open.active ? ' (current)' : ''} · ${open.url} · "${open.title}"`,
    );
    const downloads = listed.downloads.map((path) => `- ${path}`);
    const lines = [
      ...(tabs.length > 0 ? tabs : ['No open tabs.']),
      ...(downloads.length > 0 ? ['Downloads (workspace):', ...downloads] : []),
    ];
    return { ...textResult(lines.join('\n')), structured: listed };
  },
});
