import { namedDay } from '../../../../common/time/parse-when.ts';

const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

/**
 * The day as IMAP searches want it, such as "5-Oct-2026". Nothing for any text that does not begin with the day as 2026-10-05:
 * "03.04.2026" would be the 4th of March to some readers.
 */
export function searchDate(text: string): string | undefined {
  const [written = ''] = /^\d{4}-\d\d-\d\d(?=$|[T ])/.exec(text.trim()) ?? [];
  const [year, month, day] = namedDay(written, 0, 'UTC')?.split('-') ?? [];
  return year && `${Number(day)}-${months[Number(month) - 1]}-${year}`;
}
