// What the owner's other PCs hold of a space, and what is learned from it.
import { type StoredTab, type TabSpace, tabSpace } from '../../common/records/side-tabs.ts';
import { checkSharedTab, tabForPcs } from './shared-form.ts';

export function sharedSpace({ shown, tabs }: TabSpace, pc: string): TabSpace {
  const shared = tabs.map((tab) => tabForPcs(tab, pc));
  const shownThere = shared[tabs.findIndex(({ id }) => id === shown)]?.id;
  return tabSpace(shared.filter(checkSharedTab), shownThere);
}

/** Closed on this PC since `before` was shared: websites that live on other PCs. */
export function vanishedRemoteTabs(before: TabSpace, after: TabSpace, pc: string): string[] {
  const isElsewhere = ({ panel, device }: StoredTab) => panel === 'remote' && device !== pc;
  const open = new Set(after.tabs.map(({ id }) => id));
  return before.tabs.filter((tab) => isElsewhere(tab) && !open.has(tab.id)).map(({ id }) => id);
}

export function dropClosedTabs({ shown, tabs }: TabSpace, closed: ReadonlySet<string>): TabSpace {
  return tabSpace(
    tabs.filter(({ id }) => !closed.has(id)),
    shown,
  );
}
