// An agent works in its own thread "main"; each part of a split has a thread of its own.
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

export function threadOf({ split }: { split?: string | { splitId: string } }): string {
  if (!split) return mainThread;
  return splitThread(typeof split === 'string' ? split : split.splitId);
}
