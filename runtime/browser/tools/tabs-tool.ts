import { errorText } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { mayTellPage } from '../../security/gate/others-addresses.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import type { Where } from '../places/browser-place.ts';
import { OwnBrowser } from '../places/own-browser.ts';
import { browserOfTurn } from '../sessions/whose-browser.ts';
import { tabName } from './tab-name.ts';
import { placeLabels } from './tab-report.ts';
import { inTab, ofBrowser, placeFields, readIn } from './tool-parts.ts';

const tab = is.text(84).maybe();

export const tabsTool = defineTool({
  name: 'browser.tabs',
  description: 'Lists the open tabs and recent downloads, closes one or switches to one of mine.',
  onlyHere: ({ host }) =>
    host.sideBrowser &&
    "In chat and global I also see that space's tabs on the person's other PCs – what the people there have open.",
  fields: {
    close: tab,
    activate: tab,
    where: placeFields.where.about('Default for a list: everywhere; else where I worked last here.'),
  },
  category: 'read',
  does: ({ close, activate }, context) => ((close || activate) && mayTellPage(context) ? 'sends' : 'reads'),
  ...ofBrowser,
  needs: inTab,
  describe({ close, activate }, context) {
    const tab = close ?? activate;
    if (!tab) return reversibleEffect('List browser tabs');
    const wish = `${close ? 'close' : 'go to'} the tab ${tabName(context, tab)}`;
    return { ...reversibleEffect(close ? `Close tab ${close}` : `Go to tab ${activate}`), wish };
  },
  async run({ where, ...wish }, context) {
    const isLook = wish.close === undefined && wish.activate === undefined;
    if (isLook && !where && context.services.host.sideBrowser) return textResult(await tabsEverywhere(context));
    const choice = { where, tab: wish.close ?? wish.activate };
    const { lines, structured } = await readIn(context, choice, (place) => place.tabs(wish));
    return { ...textResult(lines.join('\n')), structured };
  },
});

/** "Book it here" means a tab that the person looks at, and an agent that has not worked there knows of none. */
async function tabsEverywhere(context: ToolContext): Promise<string> {
  const { services } = context;
  const places: Where[] = contextChatId(context) ? ['chat', 'global'] : ['global'];
  // It would open for the question alone.
  if (services.browsers.isOpen(browserOfTurn(services, context))) places.unshift('own');
  const listed = await Promise.all(
    places
      .map(async (where) => {
        const look = where === 'own' ? readOwn(context) : services.personBrowser.tabsIn(context, where);
        const { lines } = await look;
        return `In ${placeLabels[where]} (where: '${where}'):\n${lines.join('\n')}`;
      })
      .map((look) => look.catch((error: unknown) => errorText(error))),
  );
  return [...new Set(listed)].join('\n');
}

async function readOwn(context: ToolContext): Promise<{ lines: string[] }> {
  const place = new OwnBrowser(context);
  const listed = await place.tabs({});
  place.checkHands();
  return listed;
}
