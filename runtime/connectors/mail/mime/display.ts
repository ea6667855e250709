import { cutText, oneLine } from '../../../../common/text/cut-text.ts';

const maxDateChars = 100;
/** A preview comes from the start of a text, whatever that start is made of. */
const maxPreviewed = 50_000;

/** The first of them that can be read, as ISO 8601 in UTC. */
export function mailDateIso(...dates: (string | undefined)[]): string | undefined {
  for (const text of dates) {
    const written = text
      ?.slice(0, maxDateChars)
      .trim()
      .replace(/^(\d{1,2})-([A-Z][a-z]{2})-(\d{4})/i, '$1 $2 $3');
    const time = written ? Date.parse(written) : Number.NaN;
    if (!Number.isNaN(time)) return new Date(time).toISOString();
  }
  return undefined;
}

/** One line of a text, without what it quotes. */
export function snippetOf(text: string, max = 200): string {
  const own = text
    .slice(0, maxPreviewed)
    .split('\n')
    .filter((line) => !line.startsWith('>'));
  return cutText(oneLine(own.join(' ')), max);
}
