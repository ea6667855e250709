import { type TabSpace, tabSpace, type WorkspaceLayout } from '../../../../common/records/side-tabs.ts';
import { firstOfEach, layoutOfSpace, tabsOfLayout } from './stored-tabs.ts';

/** What the PC has to be told; nothing when it knows all. A remote tab that only changed its space is not closed. */
export function pcTabChanges(last: WorkspaceLayout, next: WorkspaceLayout) {
  const spaces: WorkspaceLayout = {};
  /** What this page could read and saw there. The rest is not its to close. */
  const known: Record<string, string[]> = {};
  for (const key of Object.keys({ ...last, ...next })) {
    const before = normalizeSpaceWire(last[key]);
    const after = tabSpace(next[key]?.tabs ?? [], next[key]?.shown ?? before.shown);
    if (JSON.stringify(before) === JSON.stringify(normalizeSpaceWire(after))) continue;
    spaces[key] = after;
    known[key] = before.tabs.map(({ id }) => id);
  }
  if (Object.keys(spaces).length === 0) return undefined;
  const open = remoteIds(next);
  return { spaces, known, closed: [...remoteIds(last)].filter((id) => !open.has(id)) };
}

/** The tabs that the PC shows a colleague, then their own. `lent`: what it had lent them before. */
export function mergePersonTabs(
  local: WorkspaceLayout,
  pc: WorkspaceLayout,
  lent: WorkspaceLayout = {},
): WorkspaceLayout {
  const spaces = Object.keys({ ...local, ...pc }).map((key) => {
    const own = (local[key]?.tabs ?? []).filter(
      ({ id, panel }) => panel !== 'remote' && panel !== 'agent' && !isListed(lent, key, id),
    );
    return [key, tabSpace(firstOfEach([...(pc[key]?.tabs ?? []), ...own]), local[key]?.shown ?? pc[key]?.shown)];
  });
  return Object.fromEntries(spaces);
}

/** Of what the PC shows a colleague, the tabs that they have from it alone. They go when it no longer shows them. */
export function lentTabs(pc: WorkspaceLayout, local: WorkspaceLayout, lent: WorkspaceLayout): WorkspaceLayout {
  const spaces = Object.entries(pc).map(([key, { tabs }]) => [
    key,
    { tabs: tabs.filter(({ id }) => isListed(lent, key, id) || !isListed(local, key, id)) },
  ]);
  return Object.fromEntries(spaces);
}

export function isListed(layout: WorkspaceLayout, space: string, id: string): boolean {
  return layout[space]?.tabs.some((tab) => tab.id === id) === true;
}

function normalizeSpaceWire(space: TabSpace | undefined): TabSpace {
  return layoutOfSpace(tabsOfLayout(space));
}

/** Only tabs that this page could read: it never closes what it did not show. */
function remoteIds(layout: WorkspaceLayout): Set<string> {
  const tabs = Object.values(layout).flatMap((space) => tabsOfLayout(space).tabs);
  return new Set(tabs.flatMap(({ kind, id }) => (kind === 'remote' ? id : [])));
}
