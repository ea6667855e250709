import { randomUUID } from 'node:crypto';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { asObjects, asText, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { canonicalHash } from '../../storage/sync-units/canonical-hash.ts';

/** What an agent's browser holds of the sites: its sign-ins. As the driver gives it, with fields that nobody here knows. */
export interface BrowserState {
  cookies: (JsonObject & { name: string; value: string })[];
  origins: (JsonObject & { origin: string })[];
}

/** A state that was kept. */
export interface KeptBrowserState extends BrowserState {
  id: string;
  /** The states that it contains: what one of them had and this one lacks was removed. */
  after: string[];
}

/** What other PCs are told of a state. */
export interface StateFacts {
  /** Of its text. */
  sha: string;
  size: number;
  d: string;
}

const maxAfter = 100;
const notKept = '';

export function isBrowserState(value: unknown): value is BrowserState {
  if (!isPlainObject(value) || !Array.isArray(value.cookies) || !Array.isArray(value.origins)) return false;
  const isCookie = (cookie: unknown) =>
    isPlainObject(cookie) && typeof cookie.name === 'string' && typeof cookie.value === 'string';
  return (
    value.cookies.every(isCookie) && value.origins.every((at) => isPlainObject(at) && typeof at.origin === 'string')
  );
}

export function readKeptBrowserState(text: string): KeptBrowserState | undefined {
  const state = tryParseJson(text);
  if (!isBrowserState(state)) return undefined;
  const { id, after } = state as BrowserState & JsonObject;
  const ids = Array.isArray(after) ? after.filter((one): one is string => typeof one === 'string') : [];
  return { ...state, id: asText(id) || notKept, after: ids.slice(0, maxAfter) };
}

export function browserStateFacts(text: string, state: BrowserState): StateFacts {
  return {
    sha: sha256Hex(text),
    size: Buffer.byteLength(text),
    d: browserStateDigest(state),
  };
}

/** The same for the same cookies and entries, in whatever order. */
export function browserStateDigest({ cookies, origins }: BrowserState): string {
  const sorted = <Item>(items: Item[], keyOf: (item: Item) => string) =>
    items.toSorted((a, b) => compareText(keyOf(a), keyOf(b)));
  return canonicalHash({
    cookies: sorted(cookies, cookieKey),
    origins: sorted(origins.map(withSortedEntries), ({ origin }) => origin),
  });
}

/** Whether `state` was made in the knowledge of the other one. */
export function contains(state: KeptBrowserState | undefined, other: KeptBrowserState | undefined): boolean {
  if (!other) return true;
  return state !== undefined && other.id !== notKept && (state.id === other.id || state.after.includes(other.id));
}

export function madeFrom(
  { cookies, origins }: BrowserState,
  ...from: (KeptBrowserState | undefined)[]
): KeptBrowserState {
  const after = from.flatMap((state) => (state ? [state.id, ...state.after] : [])).filter((id) => id !== notKept);
  return { cookies, origins, id: randomUUID(), after: [...new Set(after)].slice(0, maxAfter) };
}

/**
 * The browser's own state with one of another PC. What changed here since `base` stays; all else is as it came, if that was
 * made in the knowledge of the base, so a sign-out there is one here.
 */
export function putTogether(
  here: BrowserState,
  incoming: KeptBrowserState,
  base: KeptBrowserState | undefined,
): BrowserState {
  const isNewer = contains(incoming, base);
  const [own, theirs, before] = [itemsOf(here), itemsOf(incoming), itemsOf(base)];
  return stateOf(
    [...new Set([...own.keys(), ...theirs.keys()])].flatMap((key) => {
      const [mine, other] = [own.get(key), theirs.get(key)];
      const hasChanged = mine?.print !== before.get(key)?.print;
      return (hasChanged ? mine : isNewer ? other : (mine ?? other)) ?? [];
    }),
  );
}

/** Two states that know nothing of each other, neither of which a browser here has had yet. */
export function overlaid(waiting: BrowserState, incoming: BrowserState): BrowserState {
  return stateOf([...new Map([...itemsOf(waiting), ...itemsOf(incoming)]).values()]);
}

/** The driver tells only of sites that were visited since the browser opened: of the others, all is as it was kept. */
export function completed(
  now: BrowserState,
  base: BrowserState | undefined,
  visited: ReadonlySet<string>,
): BrowserState {
  const listed = new Set(now.origins.map(({ origin }) => origin));
  const others = base?.origins.filter(({ origin }) => !listed.has(origin) && !visited.has(origin)) ?? [];
  return { cookies: now.cookies, origins: [...now.origins, ...others] };
}

export function cookieKey({ name, domain, path, partitionKey }: BrowserState['cookies'][number]): string {
  const partition = partitionKey === undefined ? '' : `\n${canonicalJson(partitionKey)}`;
  return [name, asText(domain), asText(path)].join('\n') + partition;
}

/** A cookie, or all that one site stored: its entries belong together. */
interface Item {
  cookie?: BrowserState['cookies'][number];
  origin?: BrowserState['origins'][number];
  print: string;
}

function itemsOf(state: BrowserState | undefined): Map<string, Item> {
  const cookies = state?.cookies.map((cookie): [string, Item] => [
    `cookie ${cookieKey(cookie)}`,
    { cookie, print: cookie.value },
  ]);
  const origins = state?.origins.map((origin): [string, Item] => [
    `origin ${origin.origin}`,
    { origin, print: canonicalJson(withSortedEntries(origin)) },
  ]);
  return new Map([...(cookies ?? []), ...(origins ?? [])]);
}

function stateOf(items: Item[]): BrowserState {
  return { cookies: items.flatMap(({ cookie }) => cookie ?? []), origins: items.flatMap(({ origin }) => origin ?? []) };
}

function withSortedEntries(origin: BrowserState['origins'][number]): BrowserState['origins'][number] {
  const entries = asObjects(origin.localStorage);
  return { ...origin, localStorage: entries.toSorted((a, b) => compareText(asText(a.name), asText(b.name))) };
}
