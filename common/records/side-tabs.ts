import type { JsonObject } from '../json.ts';

/** A tab as it is stored and sent. Without `panel` it is a web tab; fields that nobody here knows pass through. */
export interface StoredTab {
  id: string;
  panel?: string;
  [field: string]: unknown;
}

export interface TabSpace {
  shown?: string;
  tabs: StoredTab[];
}

/** By space: "global", "chat:<id>", "agent:<id>" or "person:<id>". */
export type WorkspaceLayout = Record<string, TabSpace>;

/** A website in the window of this PC, with the address to come back to. */
export interface KeptWebsite {
  id: string;
  space: string;
  url: string;
  by?: JsonObject;
}

/** What became of the websites in the window. */
export interface WebsiteNews {
  opened: KeptWebsite[];
  moved: { id: string; url: string }[];
  closed: string[];
  /** They are to be seen at once. */
  front: string[];
}

/** The layout as the pages get it: this PC's web tabs stand in it as remote tabs of `device`. */
export interface SideTabs {
  device: string;
  /** The window of this PC can show websites. */
  websites?: true;
  spaces: WorkspaceLayout;
}

/** How far a tab is read or played. `from` names the page that said so. */
export interface TabPosition {
  tab: string;
  fraction: number;
  line?: number;
  time?: number;
  from: string;
}

export const GLOBAL_SPACE = 'global';

export function isSpaceKey(key: string): boolean {
  return /^(global|(chat|agent|person):[\w.:-]{1,128})$/.test(key);
}

export function chatSpace(chatId: string): string {
  return `chat:${chatId}`;
}

export function agentSpace(agentId: string): string {
  return `agent:${agentId}`;
}

export function chatOfSpace(space: string): string | undefined {
  return /^chat:(.+)$/.exec(space)?.[1];
}

/** A website in the window of a PC. */
export function isWebTabId(id: unknown): id is string {
  return typeof id === 'string' && /^web-[a-zA-Z\d-]{1,80}$/.test(id);
}

export function remoteTabId(device: string, tab: string): string {
  return `remote:${device}:${tab}`;
}

/** `shown` is kept only when it names one of the tabs. */
export function tabSpace(tabs: StoredTab[], shown: unknown): TabSpace {
  const tab = tabs.find(({ id }) => id === shown);
  return tab ? { shown: tab.id, tabs } : { tabs };
}

/** Somebody whose pane a tab can be put into, and the PCs that their pane lives on. */
export interface PaneTarget {
  id: string;
  me?: true;
  name: string;
  pcs: { id: string; name: string; online: boolean; self?: true }[];
}
