import {
  type ChatLevel,
  isUrgentNotice,
  type NoticeKind,
  notificationAllowed,
  pushForAll,
} from '../../../common/notices.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { inTimeWindow } from '../../../common/time/time-window.ts';

/** Whether a notice goes beyond the open app. */
export function pushAllowed(kind: NoticeKind, level: ChatLevel, settings: Settings, now: number): boolean {
  if (kind === 'info' || !notificationAllowed(level, kind)) return false;
  if (isUrgentNotice(kind)) return true;
  const { enabled, pushFor, quietHours } = settings.notifications;
  if (quietHours && inTimeWindow(now, settings.profile.timezone, quietHours)) return false;
  return enabled && (pushFor.includes(kind) || pushForAll(level, kind));
}
