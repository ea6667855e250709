import type { CalendarSourceView } from '../../../../common/records/calendar-source.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { relativeTime } from '../../controls/time-texts.ts';

/** How the last read of a calendar went. */
export function syncStatus(
  { status, error, lastSyncAt }: Pick<CalendarSourceView, 'status' | 'error' | 'lastSyncAt'>,
  now: number,
): { text: string; problem?: true } {
  const last = lastSyncAt !== undefined && relativeTime(lastSyncAt, now);
  switch (status) {
    case 'syncing':
      return { text: 'Syncing…' };
    case 'reconnect':
      return { text: error ?? 'Sign-in expired. Connect again.', problem: true };
    case 'error':
      return {
        text: presentTexts([error ?? 'The last sync failed', last && `Last synced ${last}`]).join(' · '),
        problem: true,
      };
    case 'ok':
      return { text: last ? `Synced ${last}` : 'Not synced yet' };
  }
}
