import { listText } from '../../../common/text/present-texts.ts';
import { quoted } from '../../../common/text/wording.ts';
import { someCalendar } from '../peers/calendar-request.ts';

/** Names the calendars that could not be read; others than their owner don't hear what they are called. */
export function staleText(unread: readonly string[], hearsNames: boolean): string | undefined {
  if (unread.length === 0) return undefined;
  const nameOf = (label: string) => (hearsNames && label !== someCalendar ? quoted(label, 60) : someCalendar);
  const names = [...new Set(unread.map(nameOf))];
  return `Can't be read now: ${listText(names)}. Appointments may be missing or old here, and hours that look free may be taken. calendar.connect list says why.`;
}
