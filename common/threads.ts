// An agent works in its own thread "main". Each part of a split has a thread of its own, and so have the colleagues whom
// it works for: what it did for the owner must not stand in their context. Nor may a hosted model read what was said to one
// that the person picked because it runs nearby.
export const mainThread = 'main';

export function splitThread(splitId: string): string {
  return `split:${splitId}`;
}

export function splitIdOf(thread: string): string {
  return thread.slice(splitThread('').length);
}

export function isSplitThread(thread: string): boolean {
  return thread.startsWith('split:');
}

export function colleagueThread(people: readonly string[]): string {
  return `for:${[...people].sort().join('+')}`;
}

/** Nobody when the thread is the owner's. */
export function colleaguesOfThread(thread: string): string[] {
  return /^(?:nearby:)?for:(.+)$/.exec(thread)?.[1]?.split('+') ?? [];
}

/** Whether all that was done in the thread was done for people of whom this is one: it holds only what they all read. */
export function isThreadFor(thread: string, personId: string): boolean {
  return thread.startsWith('for:') && thread.slice('for:'.length).split('+').includes(personId);
}

export function threadOf({
  split,
  colleagues = [],
  apart,
}: {
  split?: string | { splitId: string };
  colleagues?: readonly string[];
  apart?: boolean;
}): string {
  if (split) return splitThread(typeof split === 'string' ? split : split.splitId);
  const thread = colleagues.length > 0 ? colleagueThread(colleagues) : mainThread;
  return apart ? `nearby:${thread}` : thread;
}
