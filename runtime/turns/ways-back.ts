import type { Wake } from '../tasks/wakes/wake.ts';
import { isRetryNote } from './retry-note.ts';

/**
 * Every way in which an agent takes up by itself what it had begun, beside the wakes that its turn gives back. Whatever comes
 * by one of them is ended by each Stop, on whichever PC it waits, and does not come back when work is resumed.
 */
const waysBack = [
  /** The app had ended. */
  'recover',
  /** The agent wished for a new turn. */
  'continue',
  /** It has moved to another PC. */
  'moved',
  /** Its PC was removed. */
  'cut',
] as const;

export type WayBack = (typeof waysBack)[number];

export function wayBackKey(way: WayBack, ...about: (string | undefined)[]): string {
  return [way, ...about].join(':');
}

export function wayBackOf({ coalesceKey = '' }: Pick<Wake, 'coalesceKey'>): WayBack | undefined {
  return waysBack.find((way) => coalesceKey.startsWith(`${way}:`));
}

export function isWayBack(way: unknown): way is WayBack {
  return waysBack.some((one) => one === way);
}

/** The agent had begun with what the wake is about. */
export function wasBegun(wake: Pick<Wake, 'attempts' | 'note' | 'coalesceKey'>): boolean {
  const { attempts, note = '' } = wake;
  return attempts > 0 || note.split('\n\n').some(isRetryNote) || wayBackOf(wake) !== undefined;
}
