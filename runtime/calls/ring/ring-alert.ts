import type { RingAlert } from '../../../common/records/call.ts';
import type { RingMode } from '../../../common/settings/choices.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { inTimeWindow, usualNight } from '../../../common/time/time-window.ts';

/** What a ring asks for, and when it rings. */
export interface RingWish {
  alert: RingAlert;
  urgent: boolean;
  night: boolean;
}

export function isNightNow({ notifications, profile }: Settings, now: number): boolean {
  return inTimeWindow(now, profile.timezone, notifications.quietHours ?? usualNight);
}

/** How a device rings; nothing when it never does. By night only phones sound, for urgent rings, and only if so set. */
export function ringAlert(
  { alert, urgent, night }: RingWish,
  { kind, id }: { kind: 'pc' | 'phone'; id?: string },
  { calls }: Pick<Settings, 'calls'>,
): RingAlert | undefined {
  const mode: RingMode | undefined = id === undefined ? undefined : calls?.devices?.[id];
  if (mode === 'never') return undefined;
  const soundsAtNight = kind === 'phone' && urgent && calls?.ringNight === 'phone-sound';
  return mode === 'display' || (night && !soundsAtNight) ? 'display' : alert;
}
