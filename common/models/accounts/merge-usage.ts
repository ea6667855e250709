import { dropUndefined } from '../../columns.ts';
import type { ResetCredits, UsageLimits } from '../../records/account.ts';
import { windowScope } from './usage-windows.ts';

/** A full reading replaces the general windows; scoped ones, and all under a partial reading, stay until named. */
export function mergeUsage(stored: UsageLimits | undefined, reading: UsageLimits): UsageLimits {
  if (!stored) return dropUndefined({ ...reading, partial: undefined });
  const { readAt, partial } = reading;
  const replacesGeneral = !partial && reading.windows.some(({ name }) => !windowScope(name));
  const kept = stored.windows.filter(({ name }) => !replacesGeneral || windowScope(name));
  const byName = new Map([...kept, ...reading.windows].map((window) => [window.name, window]));
  const keptOverage = partial && (stored.overageUntil ?? readAt) > readAt ? stored.overageUntil : undefined;
  return dropUndefined({
    windows: [...byName.values()],
    readAt,
    resets: 'resets' in reading ? mergeResetCredits(stored.resets, reading.resets, readAt) : stored.resets,
    overageUntil: reading.overageUntil ?? keptOverage,
  });
}

/** A short reading only counts the credits; the stored list stays while it can still be the one counted. */
function mergeResetCredits(
  stored: ResetCredits | undefined,
  fresh: ResetCredits | undefined,
  now: number,
): ResetCredits | undefined {
  if (!fresh || fresh.credits || !stored?.credits) return fresh;
  if (fresh.available === 0) return { ...fresh, credits: [] };
  const credits = stored.credits.filter(({ expiresAt }) => expiresAt === undefined || expiresAt > now);
  return fresh.available === stored.available || fresh.available === credits.length ? { ...fresh, credits } : fresh;
}
