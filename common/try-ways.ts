export interface Way<Value, Name extends string = string> {
  name: Name;
  /** Why this way is passed over, if it is. */
  skip?(): string | undefined;
  run(): Promise<Value>;
}

interface Miss {
  way: string;
  error?: unknown;
  skipped?: string;
}

export class NoWay extends Error {
  override readonly name = 'NoWay';

  constructor(readonly misses: Miss[]) {
    super(`No way worked (${misses.map(({ way }) => way).join(', ') || 'none'})`, {
      cause: misses.findLast(({ error }) => error)?.error,
    });
  }
}

/** The first way that answers wins. A failure for which `movesOn` says no is thrown as it is. */
export async function tryWays<Value, Name extends string>(
  ways: readonly Way<Value, Name>[],
  { movesOn }: { movesOn?(error: unknown, way: Name): boolean } = {},
): Promise<{ value: Value; by: Name; misses: Miss[] }> {
  const misses: Miss[] = [];
  for (const { name, skip, run } of ways) {
    const skipped = skip?.();
    try {
      if (!skipped) return { value: await run(), by: name, misses };
      misses.push({ way: name, skipped });
    } catch (error) {
      if (movesOn?.(error, name) === false) throw error;
      misses.push({ way: name, error });
    }
  }
  throw new NoWay(misses);
}

export function wayError(misses: readonly Miss[], way: string): unknown {
  return misses.find((miss) => miss.way === way && miss.error)?.error;
}
