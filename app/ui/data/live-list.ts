import { batch, computed, effect, signal, untracked } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { errorText } from '../../../common/errors.ts';
import type { CallArguments, Method, Result, Sent } from '../../../common/methods/methods.ts';
import { together } from '../controls/listen.ts';
import { needsHttps, opensOverHttps } from '../foundation/link/needs-https.ts';
import type { PageEvents } from '../foundation/link/page-events.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { isAllowed } from '../foundation/link/session.ts';
import { removeFromList, upsertInList } from './record-lists.ts';

interface Identified {
  id: string;
}

type ItemOf<List> = List extends readonly (infer Item extends Identified)[] ? Item : never;
type EventsWith<Data> = { [Name in keyof PageEvents]: PageEvents[Name] extends Data ? Name : never }[keyof PageEvents];

interface LiveListOptions<Name extends Method, Item> {
  method: Name;
  params?(): Sent<Name>;
  /** For a result that is not the list itself. */
  read?(result: Result<Name>): Item[];
  /** Events that bring one record, name one that is gone, bring the whole result, or call for a new read. */
  upsert?: EventsWith<NoInfer<Item>>[];
  remove?: EventsWith<Identified>[];
  replace?: EventsWith<Result<Name>>[];
  reread?: readonly (keyof PageEvents)[];
}

/** The list that one method gives, kept current by events while somebody holds it. Made once, at module level. */
export function liveList<Name extends Method, Item extends Identified = ItemOf<Result<Name>>>(
  options: LiveListOptions<Name, Item>,
) {
  const { method, params, read = (result) => result as Item[] } = options;
  const items = signal<Item[]>([]);
  const loaded = signal(false);
  const failure = signal<string | null>(null);
  const error = computed(() => (opensOverHttps(method) ? needsHttps() : failure.value));
  const allowed = computed(() => isAllowed(method));
  let loading: Promise<void> | undefined;
  let again = false;

  function take(result: Result<Name>): void {
    batch(() => {
      items.value = read(result);
      loaded.value = true;
      failure.value = null;
    });
  }

  async function load(): Promise<void> {
    do {
      again = false;
      try {
        const given = [params?.()] as CallArguments<Name>;
        take(await rpc.call(method, ...given));
      } catch (reason) {
        failure.value = errorText(reason);
      }
    } while (again);
    loading = undefined;
  }

  /** However often it is asked during a load, one more follows. */
  async function reload(): Promise<void> {
    if (!allowed.peek()) return;
    again = true;
    loading ??= load();
    await loading;
  }

  const put = (item: Item) => upsertInList(items, item);
  const drop = (id: string) => removeFromList(items, id);

  function follow<Data>(events: readonly (keyof PageEvents)[] = [], apply: (data: Data) => unknown) {
    return events.map((event) =>
      rpc.on(event, (data) => {
        // The answer of a load in flight may be older than this event.
        again = true;
        apply(data as Data);
      }),
    );
  }

  const hold = demandHolder(() =>
    together(
      ...follow(options.upsert, put),
      ...follow(options.remove, ({ id }: Identified) => drop(id)),
      ...follow(options.replace, take),
      ...follow(options.reread, reload),
      rpc.onOpen(reload),
      effect(() => void (allowed.value && untracked(reload))),
    ),
  );

  /** Holds the list while the view is shown. */
  function use(active = true): readonly Item[] {
    useEffect(() => (active ? hold() : undefined), [active]);
    return items.value;
  }

  return { method, items, loaded, error, reload, put, drop, hold, use };
}

/** Runs `start` for the first holder and its stop function after the last. A holder lets go only once. */
function demandHolder(start: () => () => void): () => () => void {
  const holders = new Set<symbol>();
  let stop = () => {};
  return () => {
    const holder = Symbol();
    if (holders.add(holder).size === 1) stop = start();
    return () => {
      if (holders.delete(holder) && holders.size === 0) stop();
    };
  };
}
