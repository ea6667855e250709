// The tabs of every space. `keep-tabs.ts` keeps them in step with the PC or with local storage.
import { batch, signal } from '@preact/signals';
import { GLOBAL_SPACE, type WorkspaceLayout } from '../../../../common/records/side-tabs.ts';
import { layoutOfSpace, loadLocalTabs, type SpaceTabs } from './stored-tabs.ts';
import { shownOrLast } from './tab-order.ts';
import type { WorkspaceTab } from './workspace-tab.ts';

export const workspaceTabs = signal<Readonly<Record<string, SpaceTabs>>>(loadLocalTabs());

/** The stored tabs have been read. */
export const workspaceReady = signal(false);

/** By space, the tabs that were opened while the PC's layout was not known. Its arrival leaves them open. */
export const earlyTabs = new Map<string, Set<string>>();

export function markEarly(space: string, id: string): void {
  earlyTabs.set(space, (earlyTabs.get(space) ?? new Set<string>()).add(id));
}

/** The space whose tab the person, or an agent for them, has last put in front. */
export const lastSpace = signal(GLOBAL_SPACE);

const noTabs: SpaceTabs = { tabs: [], shown: '' };

export function tabsOf(space: string): readonly WorkspaceTab[] {
  return (workspaceTabs.value[space] ?? noTabs).tabs;
}

export function tabIdsOf(space: string): string[] {
  return tabsOf(space).map(({ id }) => id);
}

export function shownTabId(space: string): string {
  return (workspaceTabs.value[space] ?? noTabs).shown;
}

export function shownTab(space: string): WorkspaceTab | undefined {
  const shown = shownOrLast(tabIdsOf(space), shownTabId(space));
  return tabsOf(space).find(({ id }) => id === shown);
}

export function spaceOfTab(id: string): string | undefined {
  return Object.keys(workspaceTabs.value).find((space) => tabIdsOf(space).includes(id));
}

export function layoutNow(): WorkspaceLayout {
  return Object.fromEntries(Object.entries(workspaceTabs.value).map(([space, tabs]) => [space, layoutOfSpace(tabs)]));
}

export function changeSpace(space: string, change: Partial<SpaceTabs>): void {
  const spaces = workspaceTabs.peek();
  workspaceTabs.value = { ...spaces, [space]: { ...(spaces[space] ?? noTabs), ...change } };
}

export function showTab(id: string, space = GLOBAL_SPACE): void {
  putInFront(space, { shown: id });
}

export function putInFront(space: string, change: Partial<SpaceTabs>): void {
  batch(() => {
    changeSpace(space, change);
    lastSpace.value = space;
  });
}
