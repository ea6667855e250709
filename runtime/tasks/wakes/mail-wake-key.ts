import type { Wake } from './wake.ts';

const start = 'mail:';

export function mailWakeKey(appId: string): string {
  return `${start}${appId}`;
}

/** It tells of letters that nobody has worked on yet. */
export function isNewMail({ coalesceKey, origin }: Pick<Wake, 'coalesceKey' | 'origin'>): boolean {
  return origin?.mailProvenance !== undefined && coalesceKey?.startsWith(start) === true;
}
