const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

/** The day as IMAP searches want it, such as "5-Oct-2026". */
export function searchDate(text: string): string | undefined {
  const date = new Date(text.trim());
  return Number.isNaN(date.getTime())
    ? undefined
    : `${date.getUTCDate()}-${months[date.getUTCMonth()]}-${date.getUTCFullYear()}`;
}
