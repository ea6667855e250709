import type { JsonObject } from '../../../common/json.ts';
import type { SyncUnit } from '../../../common/records/sync-unit.ts';
import type { SyncRecords } from '../records/sync-records.ts';

const atOnce = 100;

/** Reads the next records together with the one that is asked for. What it has read counts in that same step alone. */
export class ReadAhead {
  #kind = '';
  #end = 0;
  #states: ReadonlyMap<string, JsonObject> = new Map();

  constructor(
    private readonly records: SyncRecords,
    private readonly units: readonly SyncUnit[],
  ) {}

  /** Nothing for a record that has to be read by itself. */
  stateOf(at: number): JsonObject | undefined {
    const { kind: name = '', key = '' } = this.units[at] ?? {};
    if (at >= this.#end || name !== this.#kind) this.#read(at, name);
    return this.#states.get(key);
  }

  /** Time has passed: the records may be others by now. */
  forget(): void {
    this.#end = 0;
  }

  #read(at: number, name: string): void {
    const kind = this.records.kind(name);
    const next = this.units.slice(at, at + atOnce).filter((unit) => unit.kind === name);
    this.#kind = name;
    this.#end = at + atOnce;
    this.#states = (!kind?.isOutside && kind?.readMany?.(next.map(({ key }) => key))) || new Map();
  }
}
