import { chatOfSpace, type SideTabs, type TabSpace, tabSpace } from '../../common/records/side-tabs.ts';
import type { Database } from '../storage/database.ts';
import { colleagueChatAccess } from './chat-access.ts';

/** A colleague's own pane stands in the place of the owner's; of their chats they get the shared browser tabs. */
export function colleagueSideTabs(db: Database, personId: string, { device, spaces }: SideTabs): SideTabs {
  const visible = Object.entries(spaces).flatMap(([scope, space]): [string, TabSpace][] => {
    if (scope === `person:${personId}`) return [['global', space]];
    const chatId = chatOfSpace(scope);
    const tabs = space.tabs.filter(({ panel }) => panel === 'remote' || panel === 'agent');
    if (!chatId || tabs.length === 0 || !colleagueChatAccess(db, personId, chatId)) return [];
    return [[scope, tabSpace(tabs, space.shown)]];
  });
  return { device, spaces: Object.fromEntries(visible) };
}
