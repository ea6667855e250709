import { isPlainObject } from '../../common/json.ts';
import {
  isSpaceKey,
  isWebTabId,
  type KeptWebsite,
  type StoredTab,
  tabSpace,
  type WebsiteNews,
  type WorkspaceLayout,
} from '../../common/records/side-tabs.ts';
import { isWebTab } from './shared-form.ts';

/** A website that is there already stays in its place, so the same news may come twice. */
export function withWebsiteNews(
  layout: WorkspaceLayout,
  { opened, moved, closed, front }: WebsiteNews,
): WorkspaceLayout {
  const gone = new Set(closed);
  const addresses = new Map(moved.map(({ id, url }) => [id, url]));
  const after = Object.fromEntries(
    Object.entries(layout).map(([key, { shown, tabs }]) => {
      const open = tabs.filter((tab) => !isWebTab(tab) || !gone.has(tab.id));
      return [
        key,
        tabSpace(
          open.map((tab) => movedTo(tab, addresses.get(tab.id))),
          shown,
        ),
      ];
    }),
  );
  const holderOf = (id: string) => Object.keys(after).find((key) => after[key]?.tabs.some((tab) => tab.id === id));
  for (const { space, ...tab } of opened) {
    if (!isWebTabId(tab.id) || !isSpaceKey(space) || holderOf(tab.id)) continue;
    const { tabs = [], shown } = after[space] ?? {};
    after[space] = tabSpace([...tabs, { ...tab }], shown);
  }
  for (const id of front) {
    const key = holderOf(id) ?? '';
    const space = after[key];
    if (space) after[key] = { ...space, shown: id };
  }
  return after;
}

export function keptWebsites(layout: WorkspaceLayout): KeptWebsite[] {
  const found = new Map<string, KeptWebsite>();
  for (const [space, { tabs }] of Object.entries(layout)) {
    for (const { id, panel, url, by } of tabs) {
      if (panel !== undefined || !isWebTabId(id) || typeof url !== 'string' || found.has(id)) continue;
      // Whoever edits the file may name only the agent.
      const opener = typeof by === 'string' ? { id: by, name: '' } : by;
      found.set(id, { id, space, url, ...(isPlainObject(opener) && { by: opener }) });
    }
  }
  return [...found.values()];
}

function movedTo(tab: StoredTab, url: string | undefined): StoredTab {
  return url === undefined || !isWebTab(tab) ? tab : { ...tab, url };
}
