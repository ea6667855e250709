// The two stored forms of tabs: the PC's layout, and local storage.
import { asObject, asObjects } from '../../../../common/json.ts';
import {
  GLOBAL_SPACE,
  isSpaceKey,
  type StoredTab,
  type TabSpace,
  tabSpace,
} from '../../../../common/records/side-tabs.ts';
import { readLocal, readLocalJson } from '../../foundation/storage/local-store.ts';
import { type PaneEntry, type PanelKind, type PanelTab, type WorkspaceTab, workspaceTabId } from './workspace-tab.ts';

export interface SpaceTabs {
  tabs: readonly WorkspaceTab[];
  /** Empty for none. */
  shown: string;
}

export const localTabsKey = 'ot.workspaceAppTabs';
export const localShownKey = 'ot.workspaceTab';

/** Anybody may fill the layout's file, and a strip of thousands would hold up the page at every start. */
const maxTabs = 500;

const retiredKinds: unknown[] = ['activity', 'day', 'work'];

const neededFields: Record<PanelKind, string[]> = {
  tasks: [],
  notes: ['conversationId'],
  video: ['conversationId'],
  media: [],
  file: ['path'],
  folder: ['path'],
  agent: ['agentId'],
  page: ['name'],
  remote: ['device', 'tab', 'url'],
  link: ['link', 'url'],
  screen: [],
};

type FieldOf<Entry> = Entry extends PaneEntry ? keyof Entry : never;

/** Anybody may edit the layout's file, and these fields end up on screen or in a call. */
const textFields = Object.keys({
  agentId: true,
  conversationId: true,
  device: true,
  fileId: true,
  link: true,
  name: true,
  path: true,
  tab: true,
  title: true,
  url: true,
} satisfies Record<Exclude<FieldOf<PaneEntry>, 'kind' | 'video'>, true>);

export function validTabs(stored: unknown): PanelTab[] {
  const tabs = asObjects(stored).map((tab): unknown =>
    retiredKinds.includes(tab.kind) ? { id: 'tasks', kind: 'tasks' } : tab,
  );
  return firstOfEach(tabs.filter(isValidTab));
}

function isValidTab(stored: unknown): stored is PanelTab {
  const tab = asObject(stored);
  const needed = Object.entries(neededFields).find(([kind]) => kind === tab.kind)?.[1];
  if (!needed) return false;
  const texts = [...needed, ...textFields.filter((field) => tab[field] !== undefined)];
  return texts.every((field) => typeof tab[field] === 'string') && tab.id === workspaceTabId(stored as PanelTab);
}

export function firstOfEach<Tab extends { id: string }>(tabs: readonly Tab[]): Tab[] {
  const seen = new Set<string>();
  return tabs.filter(({ id }) => !seen.has(id) && seen.add(id));
}

function fixShown(tabs: readonly WorkspaceTab[], shown = ''): string {
  return retiredKinds.includes(shown) && tabs.some(({ id }) => id === 'tasks') ? 'tasks' : shown;
}

export function layoutOfSpace({ tabs, shown }: SpaceTabs): TabSpace {
  return tabSpace(
    tabs.flatMap((tab) => storedTab(tab) ?? []),
    shown,
  );
}

/** Nothing for a new tab. */
export function storedTab({ kind, ...fields }: WorkspaceTab): StoredTab | undefined {
  if (kind === 'new') return undefined;
  return kind === 'website' ? fields : { ...fields, panel: kind };
}

export function tabsOfLayout(space: TabSpace | undefined): SpaceTabs {
  const tabs = firstOfEach(
    (space?.tabs ?? [])
      .slice(-maxTabs)
      .flatMap(({ panel, ...fields }): WorkspaceTab[] =>
        panel === undefined ? [{ kind: 'website', id: fields.id }] : validTabs([{ ...fields, kind: panel }]),
      ),
  );
  return { tabs, shown: fixShown(tabs, space?.shown) };
}

export function loadLocalTabs(): Record<string, SpaceTabs> {
  const stored = readLocalJson(localTabsKey);
  const lists = Object.entries(Array.isArray(stored) ? { [GLOBAL_SPACE]: stored } : asObject(stored));
  const spaces = lists
    .filter(([space]) => isSpaceKey(space))
    .map(([space, list]) => {
      const tabs = validTabs(list);
      return [space, { tabs, shown: space === GLOBAL_SPACE ? fixShown(tabs, readLocal(localShownKey)) : '' }];
    });
  return Object.fromEntries(spaces);
}
