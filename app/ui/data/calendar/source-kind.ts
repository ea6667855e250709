import { calendarKindFacts } from '../../../../common/connectors/calendar-kinds.ts';
import type { CalendarSourceView } from '../../../../common/records/calendar-source.ts';
import { pcText } from '../../foundation/pc-text.ts';

/** Where a connected calendar comes from, in words. */
export function sourceKind({ kind, writable }: CalendarSourceView): string {
  if (kind === 'google') return writable ? 'Google · two-way' : pcText('Google · read only on this PC');
  return calendarKindFacts(kind).shownAs;
}
