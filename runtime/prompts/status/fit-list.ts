import { cutText } from '../../../common/text/cut-text.ts';

const leastItemChars = 12;

/** As many items as fit into `limit` characters, then how many more there are. The first one always shows. */
export function fitList(
  prefix: string,
  items: readonly string[],
  limit: number,
  separator = ', ',
  none = 'none',
): string {
  const [first, ...others] = items;
  if (first === undefined) return cutText(prefix + none, limit);
  const more = (rest: number) => (rest > 0 ? ` +${rest} more` : '');
  let rest = others.length;
  const room = limit - prefix.length - more(rest).length;
  if (first.length > room) return prefix + cutText(first, Math.max(leastItemChars, room)) + more(rest);
  let line = prefix + first;
  for (const item of others) {
    if ((line + separator + item + more(rest - 1)).length > limit) break;
    line += separator + item;
    rest--;
  }
  return line + more(rest);
}
