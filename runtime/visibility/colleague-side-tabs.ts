import { isOnSite } from '../../common/browser/shown-site.ts';
import { asText } from '../../common/json.ts';
import { chatOfSpace, type SideTabs, type StoredTab, type TabSpace, tabSpace } from '../../common/records/side-tabs.ts';
import type { Services } from '../services.ts';
import { colleagueChatAccess } from './chat-access.ts';

type Needs = Pick<Services, 'db' | 'paneShares'>;

/** A colleague's own pane stands in the place of the owner's; of their chats they get the shared browser tabs. */
export function colleagueSideTabs({ db, paneShares }: Needs, personId: string, { device, spaces }: SideTabs): SideTabs {
  const own = spaces[`person:${personId}`]?.tabs ?? [];
  /** They learn no address of a site to which the page went on, nor of a page that nobody has shown them. */
  const asShown = (tab: StoredTab): StoredTab => {
    if (tab.panel !== 'remote' || own.includes(tab)) return tab;
    // Another PC of the owner shares its pages itself, and puts them into the colleague's own pane.
    if (tab.device !== device) {
      const given = own.find(({ id }) => id === tab.id);
      return tab.url === undefined ? tab : { ...tab, url: asText(given?.url), title: asText(given?.title) };
    }
    const site = paneShares.siteOf(asText(tab.tab));
    return isOnSite(asText(tab.url), site) ? tab : { ...tab, url: site && `https://${site}/`, title: site };
  };
  const visible = Object.entries(spaces).flatMap(([scope, space]): [string, TabSpace][] => {
    const tabs = space.tabs.map(asShown);
    if (scope === `person:${personId}`) return [['global', tabSpace(tabs, space.shown)]];
    const chatId = chatOfSpace(scope);
    const live = tabs.filter(({ panel }) => panel === 'remote' || panel === 'agent');
    if (!chatId || live.length === 0 || !colleagueChatAccess(db, personId, chatId)) return [];
    return [[scope, tabSpace(live, space.shown)]];
  });
  return { device, spaces: Object.fromEntries(visible) };
}
