interface Backoff {
  first: number;
  greatest: number;
}

/** Every retry of the runtime, the desktop process and the pages takes its delays (ms) from here. */
export const backoffTable = {
  front: { first: 500, greatest: 2_000 },
  page: { first: 500, greatest: 10_000 },
  link: { first: 1_000, greatest: 30_000 },
  search: { first: 10_000, greatest: 300_000 },
  asleep: { first: 300_000, greatest: 900_000 },
  removed: { first: 5_000, greatest: 300_000 },
  send: { first: 5_000, greatest: 60_000 },
  stuck: { first: 60_000, greatest: 7_200_000 },
  work: { first: 60_000, greatest: 1_800_000 },
  quiet: { first: 1_800_000, greatest: 7_200_000 },
} as const satisfies Record<string, Backoff>;

/** A hint, such as a server's retry-after, can lengthen the wait but never shorten it. */
export function backoffDelay(attempt: number, row: Backoff, hint?: number): number {
  const nth = Number.isFinite(attempt) ? Math.max(1, Math.floor(attempt)) : 1;
  const delay = Math.min(row.greatest, row.first * 2 ** Math.min(30, nth - 1));
  return hint !== undefined && Number.isFinite(hint) ? Math.max(hint, delay) : delay;
}
