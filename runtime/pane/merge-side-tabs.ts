import { asObject, asObjects, asText, type JsonObject } from '../../common/json.ts';
import {
  remoteTabId,
  type StoredTab,
  type TabSpace,
  tabSpace,
  type WorkspaceLayout,
} from '../../common/records/side-tabs.ts';
import { cleanAddress } from '../../common/redaction/clean-address.ts';
import { checkSharedTab, entryHere, isWebTab, localTabId, tabForPcs } from './shared-form.ts';

/**
 * A page's space in the place of the stored one. This PC's web tabs stay until they are closed by name, with their
 * full addresses. With `known`, what was there before the page's change, it neither brings back what was closed
 * meanwhile nor drops what was opened. Another PC's copy (`revive: false`) brings no web tab back, and what it could not
 * be told of stays.
 */
export function mergeSideTabs(
  local: readonly StoredTab[],
  incoming: JsonObject,
  pc: string,
  closed: ReadonlySet<string>,
  { revive = true, known }: { revive?: boolean; known?: readonly unknown[] } = {},
): TabSpace {
  const stored = new Map(local.map((tab) => [tab.id, tab]));
  const before = known && new Set(known.map((id) => localTabId(asText(id), pc)));

  function taken(tab: JsonObject): StoredTab | undefined {
    // A stored tab that is too large to travel is not lost by being sent back.
    if (!checkSharedTab(tab)) return stored.get(asText(tab.id));
    if (tab.panel !== 'remote' || tab.device !== pc) return entryHere(tab, pc);
    const id = asText(tab.tab);
    const url = !revive || closed.has(tab.id) ? undefined : cleanAddress(asText(tab.url));
    return stored.get(id) ?? (url ? { id, url } : undefined);
  }

  const listed = asObjects(incoming.tabs)
    .flatMap((tab) => taken(tab) ?? [])
    .filter(({ id }) => stored.has(id) || !before?.has(id));
  const merged = new Map<string, StoredTab>();
  const isKept = (tab: StoredTab) =>
    isWebTab(tab) || (before ? !before.has(tab.id) : !revive && !checkSharedTab(tabForPcs(tab, pc)));
  const kept = local.filter(isKept);
  for (const tab of [...listed, ...kept]) if (!merged.has(tab.id)) merged.set(tab.id, tab);
  return tabSpace([...merged.values()], localTabId(asText(incoming.shown), pc));
}

/** A web tab that the page now lists in another space has moved there, with all that is known of it. */
export function withMovedWebTabs(after: WorkspaceLayout, given: JsonObject, pc: string): WorkspaceLayout {
  const listed = Object.entries(given).flatMap(([key, space]) =>
    asObjects(asObject(space).tabs).map(({ id }) => [localTabId(asText(id), pc), key] as const),
  );
  const stored = Object.entries(after).flatMap(([key, { tabs }]) => tabs.filter(isWebTab).map((tab) => ({ key, tab })));
  const moved = stored.filter(
    ({ key, tab }) =>
      key in given &&
      listed.some(([id, to]) => id === tab.id && to !== key) &&
      !listed.some(([id, to]) => id === tab.id && to === key),
  );
  if (moved.length === 0) return after;
  const spaces = Object.entries(after).map(([key, { shown, tabs }]) => {
    const left = tabs.filter(({ id }) => !moved.some((one) => one.key === key && one.tab.id === id));
    return [
      key,
      tabSpace(
        left.map((tab) => moved.find((one) => one.tab.id === tab.id)?.tab ?? tab),
        shown,
      ),
    ] as const;
  });
  return Object.fromEntries(spaces);
}

export function dropClosedWebTabs(space: TabSpace, pc: string, closed: ReadonlySet<string>): TabSpace {
  const open = space.tabs.filter((tab) => !(isWebTab(tab) && closed.has(remoteTabId(pc, tab.id))));
  return open.length === space.tabs.length ? space : tabSpace(open, space.shown);
}
