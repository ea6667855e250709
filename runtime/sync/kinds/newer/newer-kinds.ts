import { asObject, asText, type JsonObject } from '../../../../common/json.ts';
import type { Services } from '../../../services.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import type { RecordKind } from '../sync-kind.ts';

const rows = 'sync.newer';
const list = ['sync', 'newer-kinds'] as const;
const mostKinds = 30;

interface Kept {
  state: JsonObject;
  /** The device that sent it. */
  from: string;
}

/**
 * Kinds that only a newer version of the app knows. This one says that it holds all it got, so it keeps their records, passes
 * them on, and takes them up once it is of that version too.
 */
export class NewerKinds {
  readonly #kv: KvStore;
  #names: ReadonlySet<string>;

  constructor(private readonly services: Pick<Services, 'db' | 'clock'>) {
    this.#kv = new KvStore(services.db);
    this.#names = new Set(this.#kv.get<string[]>(...list));
  }

  get names(): ReadonlySet<string> {
    return this.#names;
  }

  /** Nothing for what no version of the app would call a kind. */
  kind(name: string): RecordKind | undefined {
    const [kv, clock] = [this.#kv, this.services.clock];
    if (!this.#names.has(name)) {
      if (!/^[a-z_]{1,40}$/.test(name) || this.#names.size >= mostKinds) return undefined;
      this.#names = new Set([...this.#names, name]);
      kv.set(...list, [...this.#names], clock.now());
    }
    return {
      name,
      keys: () => [],
      read: (key) => this.kept(name, key)?.state,
      has: (key) => kv.has(rows, `${name}/${key}`),
      write: (key, state, { from }) => {
        kv.set(rows, `${name}/${key}`, { state, from: from.id }, clock.now());
        return undefined;
      },
      drop: (key) => this.forget(name, key),
      emit: () => {},
    };
  }

  keys(name: string): string[] {
    return this.#kv.keys(rows, `${name}/`).map((key) => key.slice(name.length + 1));
  }

  kept(name: string, key: string): Kept | undefined {
    if (!this.#names.has(name)) return undefined;
    const kept = this.#kv.get(rows, `${name}/${key}`);
    return kept === undefined
      ? undefined
      : { state: asObject(asObject(kept).state), from: asText(asObject(kept).from) };
  }

  forget(name: string, key: string): void {
    this.#kv.delete(rows, `${name}/${key}`);
  }
}
