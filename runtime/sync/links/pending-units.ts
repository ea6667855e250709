import type { SyncUnit } from '../../../common/records/sync-unit.ts';

type Version = Pick<SyncUnit, 'kind' | 'key' | 'v'>;

/** What changed here and has yet to go to a device: of each record the latest version. */
export class PendingUnits {
  readonly #byKind = new Map<string, Map<string, SyncUnit>>();

  get size(): number {
    let size = 0;
    for (const units of this.#byKind.values()) size += units.size;
    return size;
  }

  /** The newest goes last, behind what it may name. */
  add(unit: SyncUnit): void {
    const units = this.#byKind.get(unit.kind) ?? new Map<string, SyncUnit>();
    units.delete(unit.key);
    this.#byKind.set(unit.kind, units.set(unit.key, unit));
  }

  /** The device has this version, or gets it now. */
  holds({ kind, key, v }: Version): void {
    const units = this.#byKind.get(kind);
    if (units?.get(key)?.v === v) units.delete(key);
  }

  of(kinds: readonly string[]): SyncUnit[] {
    return kinds.flatMap((kind) => [...(this.#byKind.get(kind)?.values() ?? [])]);
  }

  take(kinds: readonly string[]): SyncUnit[] {
    const taken = this.of(kinds);
    for (const kind of kinds) this.#byKind.delete(kind);
    return taken;
  }

  clear(): void {
    this.#byKind.clear();
  }
}
