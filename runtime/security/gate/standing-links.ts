// Whether an address stands in a text that an agent has read.
import { attempt } from '../../../common/attempt.ts';

/** As a link on a page. The report of one names its address first, from which its own links may start. */
export function isLinkOn(report: string, url: URL): boolean {
  const end = /[^/]*\/?$/.exec(`${url.pathname}${url.search}`)?.[0] ?? '';
  const words = report.match(/[^\s"'<>()[\]]+/g) ?? [];
  const page = words.find((word) => URL.canParse(word) && /^https?:/i.test(word)) ?? url.origin;
  const isSame = (word: string) => {
    const { host, pathname, search } = attempt(() => new URL(word, page)) ?? {};
    return host === url.host && pathname === url.pathname && search === url.search;
  };
  const named = words.filter((word) => word.includes(end)).map((word) => word.replace(/[.,;:!?]+$/, ''));
  return named.some((word) => isSame(word) || isSame(`https://${word}`));
}

/** As a link in a letter, or one made of it: a key to an account opens it with more behind it, too. */
export function isLinkedIn(text: string, url: URL): boolean {
  const host = url.host.replace(/^www\./, '').replaceAll('.', '\\.');
  const path = plainPath(url.pathname);
  return [...text.matchAll(new RegExp(`(?<![\\w-])${host}(/[^\\s"'<>]*)`, 'gi'))].some(([, link = '']) => {
    const linked = plainPath(link.replace(/[?#].*/, ''));
    return linked === '' ? path === '' && /[?#]/.test(link) : path.startsWith(linked) || linked.startsWith(`${path}/`);
  });
}

/** However it is spelt. */
export function plainPath(path: string): string {
  const decoded = attempt(() => decodeURIComponent(path)) ?? path;
  return decoded
    .toLowerCase()
    .replace(/\/{2,}/g, '/')
    .replace(/[/.,;:!?)\]]+$/, '');
}
