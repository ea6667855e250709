import { eachField } from '../../../common/columns.ts';
import { calendarKindFacts } from '../../../common/connectors/calendar-kinds.ts';
import type { CalendarSource, CalendarSourceView } from '../../../common/records/calendar-source.ts';

interface SourceNow {
  writable: boolean;
  isReading: boolean;
  /** A Microsoft account may have nothing that makes online meetings. */
  makesTeams: boolean;
  calendars: CalendarSourceView['calendars'];
  tellsOthers: boolean;
  unclear: number;
}

/** What pages and agents see of a connected calendar: no address, link or token. */
export function sourceView(
  source: CalendarSource,
  { writable, isReading, makesTeams, calendars, tellsOthers, unclear }: SourceNow,
): CalendarSourceView {
  const { id, ownerId, kind, label, visible, color, error, lastSyncAt, pcDeviceId } = source;
  const status = isReading ? 'syncing' : source.status;
  const { online } = calendarKindFacts(kind);
  const makesLinks = online !== null && (kind !== 'microsoft' || makesTeams);
  return eachField<CalendarSourceView>({
    id,
    ownerId,
    kind,
    label,
    visible,
    writable,
    status,
    color,
    error: status === 'ok' || status === 'syncing' ? undefined : error,
    lastSyncAt,
    pcDeviceId,
    meetingKinds: makesLinks ? [online] : undefined,
    calendars,
    tellsNobody: !tellsOthers || undefined,
    unclear: unclear || undefined,
  });
}
