// Addresses that an agent has not made up: they stand on a page that it has read, or came by mail. One that came by mail may
// be a key to an account. It stays one when the agent that has read the letter hands it on: to another agent or a part, in a
// to-do, a note or a file, or to itself in another context.
import { attempt } from '../../../common/attempt.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import { percentDecoded } from '../../../common/percent-decoded.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { weekMs } from '../../../common/time/durations.ts';
import { hostAndPort, tryParseUrl } from '../../../common/web-hosts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { rulesOfShown, type Shows, type ToolDefinition } from '../../tools/tool-definition.ts';
import { resultText, type ToolCallResult } from '../../tools/tool-result.ts';

const mailed = 'security.mailed-links';
/** It begins where a name does, and a part of a host has 63 characters at most: else a long text would be gone through again and again. */
const links =
  /(?<![\p{L}\p{N}_.-])(?:https?:\/\/)?((?:[\p{L}\p{N}_-]{1,63}\.)+(?:[\p{L}\p{N}-]{1,63}\.?)(?::\d+)?[/?#][^\s"'<>]*)/giu;

/** `people`: those for whom the turn works, besides the owner. */
export function showsOf({ shows }: ToolDefinition, args: JsonObject, people: readonly string[] = []): Shows {
  return typeof shows === 'function' ? shows(args, people) : shows;
}

export function mayShowLetters(tool: ToolDefinition, args: JsonObject): boolean {
  return rulesOfShown(showsOf(tool, args)).letters;
}

/** Of what a tool shows of letters, before anything in it is masked. */
export function noteMailedLinks(
  services: Pick<Services, 'kv' | 'clock'>,
  { tool, args }: { tool: ToolDefinition | undefined; args: unknown },
  result: ToolCallResult,
): void {
  if (!tool || result.isError || !mayShowLetters(tool, asObject(args))) return;
  noteLinksOfLetter(services, resultText(result));
}

/** `text`: of the letter itself, or of a file that came with it. */
export function noteLinksOfLetter({ kv, clock }: Pick<Services, 'kv' | 'clock'>, text: string): void {
  const found = linksIn(text).filter(isMoreThanSite);
  if (found.length === 0) return;
  const now = clock.now();
  kv.together(() => {
    kv.deleteOlder(mailed, now - weekMs);
    for (const key of new Set(found.map(keyOf))) kv.set(mailed, key, true, now);
  });
}

export function cameByMail({ kv }: Pick<Services, 'kv'>, url: URL): boolean {
  return isMoreThanSite(url) && kv.has(mailed, keyOf(url));
}

export function knowsMailedLinks({ kv }: Pick<Services, 'kv'>): boolean {
  return kv.keys(mailed).length > 0;
}

/** The address itself, and those that it names for its site to lead on to. */
export function addressesIn(url: URL): URL[] {
  const isOther = /(?=https?:\/)/i;
  const [, ...others] = [1, 2, 3].reduce(percentDecoded, url.href).split(isOther);
  const named = [...url.searchParams.values()].flatMap((value) =>
    /^[/?]/.test(value) ? (tryParseUrl(value, url.href) ?? []) : linksIn(value).slice(0, 1),
  );
  return [url, ...named, ...others.flatMap((other) => linksIn(other).slice(0, 1))];
}

/** A bare site is a key to nothing. */
export function isMoreThanSite({ pathname, search, hash, username, password }: URL): boolean {
  return pathname !== '/' || search !== '' || hash !== '' || username !== '' || password !== '';
}

/** As a link on a page. The report of one names its address first, from which its own links may start. */
export function isLinkOn(report: string, url: URL): boolean {
  const end = /[^/]*\/?$/.exec(`${url.pathname}${url.search}`)?.[0] ?? '';
  if (!report.includes(end)) return false;
  const words = report.match(/[^\s"'<>()[\]]+/g) ?? [];
  const page = words.find((word) => URL.canParse(word) && /^https?:/i.test(word)) ?? url.origin;
  const isSame = (word: string) => {
    const link = tryParseUrl(word, page);
    // A page reads what stands behind "#", too.
    const isWhole = url.hash === '' || link?.hash === url.hash;
    const isUser = link?.username === url.username && link.password === url.password;
    return isWhole && isUser && isSameHost(link, url) && link.pathname === url.pathname && link.search === url.search;
  };
  // A bare word is no link but where the report of a page says so: the page may repeat what it was told.
  const named = words
    .filter((word, at) => word.includes(end) && (/[/?#]/.test(word) || words[at - 1] === '/url:'))
    .map((word) => withoutEnd(word, /[.,;:!?]/));
  return named.some((word) => isSame(word) || isSame(`https://${word}`));
}

/** As a link in a letter, or one made of it: a key to an account opens it with more behind it, too. */
export function isLinkedIn(text: string, url: URL): boolean {
  const path = plainPath(url.pathname);
  return linksIn(text).some((link) => {
    const linked = plainPath(link.pathname);
    if (!isSameHost(link, url)) return false;
    return linked === ''
      ? path === '' && isMoreThanSite(link)
      : path.startsWith(linked) || linked.startsWith(`${path}/`);
  });
}

export function linksIn(text: string): URL[] {
  return [...text.matchAll(links)].flatMap(([, link]) => tryParseUrl(`http://${link}`) ?? []);
}

function isSameHost(one: URL, other: URL): boolean {
  return hostAndPort(one) === hostAndPort(other);
}

/** Nobody can read the link from it. */
function keyOf(url: URL): string {
  return sha256Hex(`${hostAndPort(url)}/${plainPath(url.pathname)}`);
}

/** However it is spelt. */
function plainPath(path: string): string {
  const decoded = attempt(() => decodeURIComponent(path)) ?? path;
  return withoutEnd(decoded.toLowerCase().replace(/\/{2,}/g, '/'), /[/.,;:!?)\]]/);
}
