import { asNumber } from '../json.ts';
import type { Message } from '../records/message.ts';
import { dayMs, minuteMs } from '../time/durations.ts';

/** Beyond that, the clock of the device was set meanwhile. */
const longestWaitMs = 30 * dayMs;

/** How long a line has lain on a device without a link, as that measured it by its own clock alone. Nothing where it hardly did. */
export function readWaited(value: unknown): number | undefined {
  const waited = asNumber(value) ?? 0;
  return waited >= minuteMs && waited <= longestWaitMs ? Math.round(waited) : undefined;
}

/** When its author wrote it, from which "in an hour" counts. Who may read it goes by `createdAt`. */
export function writtenAt({ createdAt, meta }: Pick<Message, 'createdAt' | 'meta'>): number {
  return createdAt - (meta.waitedMs ?? 0);
}
