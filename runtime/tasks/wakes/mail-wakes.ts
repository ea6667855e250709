import type { Origin } from '../../../common/origin.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { Wake, WakeRequest } from './wake.ts';

const namespace = 'mail.heard';
const rememberedMs = 30 * dayMs;

/**
 * Whether this PC has woken nobody yet for these mails. Each of the person's PCs watches the mailbox, and one that was off
 * reports late what was answered long ago. Mail whose messages are not known counts as news.
 */
export function isNewsOfMail(
  { kv, clock }: Pick<Services, 'kv' | 'clock'>,
  { origin, note }: Pick<WakeRequest, 'origin' | 'note'>,
): boolean {
  // What comes of the work on a mail, as the results of parts, has the same origin.
  const keys = origin && note?.startsWith(origin.label) ? keysOf(origin) : [];
  const unheard = keys.filter((key) => !kv.has(namespace, key));
  if (unheard.length > 0) kv.deleteOlder(namespace, clock.now() - rememberedMs);
  for (const key of unheard) kv.set(namespace, key, true, clock.now());
  return unheard.length > 0 || keys.length === 0;
}

/** The wake has gone on to the agent's PC, and may come back with the agent. */
export function leaveMail({ kv }: Pick<Services, 'kv'>, origin: Origin): void {
  for (const key of keysOf(origin)) kv.delete(namespace, key);
}

function keysOf({ label, mailProvenance }: Origin): string[] {
  return (mailProvenance?.messageIds ?? []).map((id) => `${label}|${id}`);
}

const start = 'mail:';

export function mailWakeKey(appId: string): string {
  return `${start}${appId}`;
}

/** It tells of letters that nobody has worked on yet. */
export function isNewMail({ coalesceKey, origin }: Pick<Wake, 'coalesceKey' | 'origin'>): boolean {
  return origin?.mailProvenance !== undefined && coalesceKey?.startsWith(start) === true;
}
