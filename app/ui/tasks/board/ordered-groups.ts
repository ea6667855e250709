import { batch, type Signal, signal } from '@preact/signals';
import { compareText } from '../../../../common/text/compare-text.ts';

/** Compared from the left; the smaller stands first. */
type Order = readonly number[];

export interface GroupPlace {
  group: string;
  order: Order;
}

interface Group {
  ids: string[];
  version: Signal<number>;
}

/** Ids in sorted groups, each in one at most. A move costs a search, and only readers of the two groups hear of it. */
export class OrderedGroups {
  readonly #groups = new Map<string, Group>();
  readonly #places = new Map<string, GroupPlace>();

  idsIn(name: string): readonly string[] {
    const { ids, version } = this.#group(name);
    return version.value > 0 ? [...ids] : [];
  }

  put(id: string, place: GroupPlace | undefined): void {
    const old = this.#places.get(id);
    if (old && place && old.group === place.group && compareOrders(old.order, place.order) === 0) return;
    batch(() => {
      if (old) this.#change(old.group).splice(this.#position(id, old), 1);
      this.#places.delete(id);
      if (!place) return;
      this.#change(place.group).splice(this.#position(id, place), 0, id);
      this.#places.set(id, place);
    });
  }

  #position(id: string, { group, order }: GroupPlace): number {
    const { ids } = this.#group(group);
    let [low, high] = [0, ids.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      const other = ids[middle] ?? '';
      if ((compareOrders(this.#places.get(other)?.order ?? [], order) || compareText(other, id)) < 0) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  #change(name: string): string[] {
    const { ids, version } = this.#group(name);
    version.value = version.peek() + 1;
    return ids;
  }

  #group(name: string): Group {
    const group = this.#groups.get(name) ?? { ids: [], version: signal(0) };
    this.#groups.set(name, group);
    return group;
  }
}

function compareOrders(a: Order, b: Order): number {
  const index = a.findIndex((value, at) => value !== b[at]);
  return index < 0 ? 0 : (a[index] ?? 0) - (b[index] ?? 0);
}
