import { asNumber, asObject, type JsonObject } from '../../../../common/json.ts';
import type { Services } from '../../../services.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import type { RecordTable } from '../../shared-tables.ts';
import { ChangeTimes, type Prints } from '../change-times.ts';

/** By table the columns that are changed without a look at the others. Those between "|" only change together. */
const partsOf: Partial<Record<RecordTable, readonly string[]>> = {
  conversations: ['title|title_named', 'pinned', 'archived_at'],
  agents: [
    ...['name', 'role', 'avatar|look', 'team', 'mode', 'skills', 'model_policy', 'permissions', 'budget', 'voice'],
    ...['space_id', 'manager_id|person_manager_id', 'device_id|homes', 'status', 'archived_at'],
  ],
  tasks: ['title', 'notes', 'priority', 'at|minutes', 'status|waiting_on|result|completed_at'],
};
const maxPlain = 100;

type Needs = Pick<Services, 'kv' | 'numbers' | 'clock'>;

/** Nothing for a table whose records are one thing each. */
export function rowParts(services: Needs, table: RecordTable): RowParts | undefined {
  const parts = partsOf[table];
  return parts && new RowParts(services, table, parts);
}

interface Merged {
  state: JsonObject;
  /** Whether something was changed later here. */
  isKept: boolean;
  times: Record<string, number>;
}

/**
 * Two PCs that change one record while apart mean different parts of it: who takes over an agent whose PC is away says
 * nothing of its role. Of each part the later change counts.
 */
class RowParts {
  readonly #times: ChangeTimes;

  constructor(
    services: Needs,
    private readonly table: RecordTable,
    private readonly parts: readonly string[],
  ) {
    this.#times = new ChangeTimes(services, 'sync.row-times');
  }

  /** The state with the times of its parts, which older versions of the app only pass on. */
  withTimes(id: string, state: JsonObject): JsonObject {
    return { ...state, times: this.#noted(id, state) };
  }

  merge(id: string, here: JsonObject | undefined, { times: given, ...came }: JsonObject, cameAt: number): Merged {
    const [ours, theirs] = [here ? this.#noted(id, here) : {}, asObject(given)];
    const [before, after] = [this.#prints(here ?? {}), this.#prints(came)];
    const merged: Merged = { state: came, isKept: false, times: {} };
    for (const part of this.parts) {
      const isSame = before[part] === after[part];
      const our = ours[part] ?? Number.NEGATIVE_INFINITY;
      const their = asNumber(theirs[part]) ?? (isSame ? our : cameAt);
      merged.times[part] = Math.max(our, their);
      if (isSame || our <= their) continue;
      merged.isKept = true;
      for (const column of part.split('|')) merged.state[column] = here?.[column];
    }
    return merged;
  }

  note(id: string, stored: JsonObject | undefined, times: Record<string, number>): void {
    if (stored) this.#times.note(this.#key(id), this.#prints(stored), times);
  }

  forget(id: string): void {
    this.#times.forget(this.#key(id));
  }

  #noted(id: string, state: JsonObject): Record<string, number> {
    const prints = this.#prints(state);
    const times = this.#times.of(this.#key(id), prints);
    this.#times.note(this.#key(id), prints, times);
    return times;
  }

  #key(id: string): string {
    return `${this.table}/${id}`;
  }

  /** Ids stand in them as they are, so that they follow when numbers move. */
  #prints(state: JsonObject): Prints {
    const printOf = (column: string) => {
      const text = String(state[column] ?? '');
      return text.length > maxPlain ? canonicalHash(text) : text;
    };
    return Object.fromEntries(this.parts.map((part) => [part, part.split('|').map(printOf).join('|')]));
  }
}
