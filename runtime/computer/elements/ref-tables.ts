import { keepNewest } from '../../../common/keep-newest.ts';
import type { ComputerActor } from '../computer-actor.ts';
import { ElementRefs } from './element-refs.ts';

const mostTables = 16;

/** What each agent has read. No ref ever names two elements, whoever read them. */
export class RefTables {
  readonly #tables = new Map<string, ElementRefs>();
  readonly #counter = { next: 1 };

  of(caller: ComputerActor | undefined): ElementRefs {
    const key = caller?.key ?? '';
    const table = this.#tables.get(key) ?? new ElementRefs(this.#counter);
    this.#tables.delete(key);
    this.#tables.set(key, table);
    keepNewest(this.#tables, mostTables);
    return table;
  }
}
