import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { Arrival } from '../kinds/sync-kind.ts';
import type { RecordTable } from '../shared-tables.ts';
import { others, PartTimes, readPartTimes, type Times, timeOf } from './part-times.ts';
import { RowParts } from './row-parts.ts';

interface Version {
  state: JsonObject;
  times: Times;
}

interface Merged extends Version {
  /** The parts that are as the older version has them. */
  later: string[];
}

type Came = Pick<Arrival, 'at' | 'from' | 'local'>;

/**
 * Two PCs that change one record while apart mean different parts of it: who takes over an agent whose PC is away says
 * nothing of its role. Of each part the later change stays.
 */
export class PartMerge {
  readonly times: PartTimes;

  constructor(
    private readonly services: Pick<Services, 'db' | 'numbers' | 'clock' | 'sync'>,
    table: RecordTable,
    private readonly parts: RowParts,
  ) {
    this.times = new PartTimes(services, table);
  }

  /** Nothing for a table whose records are one thing each. */
  static of(services: PartMerge['services'], table: RecordTable): PartMerge | undefined {
    const parts = RowParts.of(table);
    return parts && new PartMerge(services, table, parts);
  }

  /** As it travels, with the times of its parts. Older versions of the app take one that is not named for just changed. */
  dated(id: string, state: JsonObject, changedAt: number): JsonObject {
    const times = this.times.of(id, changedAt);
    const isWhole = Object.keys(times).length === 1 && times[others] === changedAt;
    const names = isWhole ? [] : this.parts.names;
    return { ...state, times: { ...Object.fromEntries(names.map((name) => [name, timeOf(times, name)])), ...times } };
  }

  /** `came` is the newer of the two, and `here` may be missing. */
  withNewer(id: string, here: JsonObject | undefined, came: JsonObject, how: Came): Merged {
    const theirs = this.#came(id, came, how);
    return here ? this.#merge(theirs, this.#here(id, here, how)) : { ...theirs, later: [] };
  }

  /** `came` is the older of the two. */
  withOlder(id: string, here: JsonObject, came: JsonObject, how: Came): Merged {
    return this.#merge(this.#here(id, here, how), this.#came(id, came, how));
  }

  #here(id: string, state: JsonObject, { local }: Came): Version {
    return { state, times: this.times.of(id, local?.at ?? 0) };
  }

  /**
   * Of a part that an older version of the app does not know it is not said when it changed: since it had the version that is
   * here, or else not later than what was changed here by itself.
   */
  #came(id: string, { times: given, ...state }: JsonObject, { at, from, local }: Came): Version {
    const times = readPartTimes(given);
    if (times?.[others] !== undefined) return { state, times };
    const hasSeen = !local || this.services.sync.records.seen.holds(from.device, local.v);
    return { state, times: { ...times, [others]: hasSeen ? at : timeOf(this.times.of(id, local.at), others) } };
  }

  #merge(newer: Version, older: Version): Merged {
    const [now, before] = [this.parts.in(newer.state), this.parts.in(older.state)];
    const times: Times = { [others]: Math.max(timeOf(newer.times, others), timeOf(older.times, others)) };
    const later: string[] = [];
    for (const name of new Set([
      ...now.keys(),
      ...before.keys(),
      ...Object.keys(newer.times),
      ...Object.keys(older.times),
    ])) {
      if (name === others) continue;
      const [ours, theirs] = [timeOf(newer.times, name), timeOf(older.times, name)];
      times[name] = Math.max(ours, theirs);
      if (now.get(name) === before.get(name) || theirs <= ours) continue;
      if (this.parts.has(newer.state, name) && this.parts.has(older.state, name)) later.push(name);
    }
    return { state: this.parts.taking(newer.state, older.state, later), times, later };
  }
}
