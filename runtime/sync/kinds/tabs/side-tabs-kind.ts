import { asText, type JsonObject } from '../../../../common/json.ts';
import { isSpaceKey, type TabSpace, tabSpace, type WorkspaceLayout } from '../../../../common/records/side-tabs.ts';
import { dropClosedWebTabs, mergeSideTabs } from '../../../pane/merge-side-tabs.ts';
import { dropClosedTabs, sharedSpace, vanishedRemoteTabs } from '../../../pane/space-copies.ts';
import type { Services } from '../../../services.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import type { Arrival, HowWritten, RecordKind, ReportChange } from '../sync-kind.ts';

const viewsNamespace = 'sync.tabs';
const maxClosed = 50;
const maxIdLength = 700;

/** A space as other PCs have it, and the websites of other PCs that were closed here. */
interface SharedView extends TabSpace {
  closed?: string[];
}

type Needs = Pick<Services, 'sideTabs' | 'kv' | 'bus' | 'clock'>;

/** The side pane of each chat, agent and person, on all PCs of that person. */
export class SideTabsKind implements RecordKind {
  readonly name = 'tabs';
  #taking = false;

  constructor(private readonly services: Needs) {}

  keys(): string[] {
    const views = this.services.kv.list(viewsNamespace).map(({ key }) => key);
    return [...new Set([...Object.keys(this.services.sideTabs.layout() ?? {}), ...views])].filter(isSpaceKey);
  }

  read(key: string): JsonObject | undefined {
    const view = this.#view(key) ?? this.#viewOf(this.services.sideTabs.layout(), key);
    return view && { ...view };
  }

  has(key: string): boolean {
    return this.read(key) !== undefined;
  }

  write(key: string, state: JsonObject, _: Arrival): HowWritten {
    const { sideTabs } = this.services;
    if (!isSpaceKey(key)) throw new Error('not a place for tabs');
    const before = sideTabs.layout();
    if (!before) throw new Error('side-tabs.json cannot be read right now');
    const pc = sideTabs.deviceId;
    const given = Array.isArray(state.closed) ? state.closed : [];
    const closedThere = given.filter((id): id is string => typeof id === 'string' && id.length <= maxIdLength);
    const closedHere = this.#view(key)?.closed ?? [];

    const merged = mergeSideTabs(before[key]?.tabs ?? [], state, pc, new Set(closedThere), { revive: false });
    const after: WorkspaceLayout = { ...before, [key]: dropClosedTabs(merged, new Set(closedHere)) };
    const closed = new Set(closedThere);
    for (const [place, space] of Object.entries(after)) after[place] = dropClosedWebTabs(space, pc, closed);
    this.#taking = true;
    try {
      sideTabs.replace(before, after);
    } finally {
      this.#taking = false;
    }
    const view = withClosed(sharedSpace(after[key] ?? { tabs: [] }, pc), [...closedHere, ...closedThere]);
    this.#keep(key, view);
    return canonicalHash(view) === canonicalHash(withClosed(tabsIn(state), closedThere)) ? undefined : 'merged';
  }

  drop(): void {}

  emit(): void {}

  listen(report: ReportChange): () => void {
    const lookAgain = () => {
      if (this.#taking) return;
      for (const key of this.#changedSpaces()) report(this.name, key);
    };
    lookAgain();
    return this.services.bus.on('tabs.changed', lookAgain);
  }

  #changedSpaces(): string[] {
    const { sideTabs } = this.services;
    const layout = sideTabs.layout();
    if (!layout || !sideTabs.deviceId) return [];
    return this.keys().filter((key) => {
      const { closed = [], ...before }: SharedView = this.#view(key) ?? { tabs: [] };
      const now = sharedSpace(layout[key] ?? { tabs: [] }, sideTabs.deviceId);
      if (canonicalHash(now) === canonicalHash(before)) return false;
      this.#keep(key, withClosed(now, [...closed, ...vanishedRemoteTabs(before, now, sideTabs.deviceId)]));
      return true;
    });
  }

  #view(key: string): SharedView | undefined {
    return this.services.kv.get<SharedView>(viewsNamespace, key);
  }

  #viewOf(layout: WorkspaceLayout | undefined, key: string): SharedView | undefined {
    const space = layout?.[key];
    return space && sharedSpace(space, this.services.sideTabs.deviceId);
  }

  #keep(key: string, view: SharedView): void {
    this.services.kv.set(viewsNamespace, key, view, this.services.clock.now());
  }
}

function withClosed(space: TabSpace, ids: string[]): SharedView {
  const open = new Set(space.tabs.map(({ id }) => id));
  const closed = [...new Set(ids)].filter((id) => !open.has(id)).sort();
  return closed.length > 0 ? { ...space, closed: closed.slice(-maxClosed) } : space;
}

function tabsIn({ tabs, shown }: JsonObject): TabSpace {
  return tabSpace(Array.isArray(tabs) ? tabs : [], asText(shown));
}
