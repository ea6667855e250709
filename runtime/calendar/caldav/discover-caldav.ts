import type { SrvRecord } from 'node:dns';
import { isMicrosoftMail, mailServiceAt, mailServiceIds } from '../../../common/connectors/mail-services.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { xmlAttr } from '../../../common/text/xml-tokens.ts';
import { isHostName, tryParseUrl, withScheme } from '../../../common/web-hosts.ts';
import type { Addresses } from '../../outside/addresses.ts';
import { emailAddressOf } from '../who/calendar-who.ts';
import { type CalDavClient, davError, davUrl, isSafeEndpoint, isSameSite } from './dav-client.ts';
import {
  calendarsRequest,
  type DavResponse,
  davHrefs,
  homeRequest,
  principalRequest,
  readMultistatus,
  type XmlNode,
  xmlChild,
  xmlText,
} from './dav-xml.ts';

const wellKnown = '/.well-known/caldav';

export interface FoundAccount {
  /** Scheme, host and port. */
  server: string;
  /** The path under which its calendars lie. */
  home: string;
  calendars: DavCalendar[];
  /** The path of the calendar that new entries go to. */
  writeHref?: string;
  /** The account's own e-mail address. */
  address?: string;
}

export interface DavCalendar {
  path: string;
  name: string;
  writable: boolean;
}

interface Found {
  url: string;
  responses: DavResponse[];
}

const usualNames = /calendar|kalender|home|personal|default/i;

interface AccountPlace {
  address: string;
  server?: string;
}

type SrvLookup = (name: string) => Promise<SrvRecord[]>;

/** The server of a service that needs no search. */
export function presetServer(domain: string, addresses: Addresses): string | undefined {
  const service = mailServiceAt(domain);
  return service && addresses[`${service}Caldav`];
}

/** Where an account's calendars may be, the likeliest place first. */
export async function* davCandidates(
  { address, server }: AccountPlace,
  addresses: Addresses,
  resolveSrv: SrvLookup,
): AsyncGenerator<string> {
  if (server?.trim()) {
    const url = serverAddress(server);
    if (url.pathname === '/') yield url.origin + wellKnown;
    yield url.href;
    return;
  }
  const domain = mailDomain(address);
  if (!domain) throwBadRequest('Give the e-mail address of the account (or the server address).');
  refuseSignInServices(domain);
  const preset = presetServer(domain, addresses);
  if (preset) {
    yield `${preset}/`;
    return;
  }
  yield `https://${domain}${wellKnown}`;
  const found = await announcedServer(domain, addresses, resolveSrv);
  if (found) yield* [found + wellKnown, `${found}/`];
}

export function mailDomain(address: string): string | undefined {
  const [, domain = ''] = /@([^@]+)$/.exec(address.trim()) ?? [];
  return hostName(domain);
}

function hostName(given: string): string | undefined {
  const name = given.trim().toLowerCase().replace(/\.$/, '');
  return isHostName(name) ? name : undefined;
}

function serverAddress(given: string): URL {
  const url = tryParseUrl(withScheme(given.trim()));
  if (!url?.host || !isSafeEndpoint(url)) throwBadRequest('Give the server address as https://cloud.example.com.');
  return new URL(url.pathname, url);
}

function refuseSignInServices(domain: string): void {
  if (mailServiceAt(domain) === 'gmail') {
    throwBadRequest('Google calendars connect through Google sign-in or their secret address in iCal format.');
  }
  if (isMicrosoftMail(domain)) {
    throwBadRequest('Outlook calendars connect through Microsoft sign-in or their published ICS address.');
  }
}

/**
 * What the domain announces in DNS. Anybody on the way can forge that, and the app password would go there: so only a
 * server of the domain's own counts, or one of the known services, which serve many people's domains.
 */
async function announcedServer(
  domain: string,
  addresses: Addresses,
  resolveSrv: SrvLookup,
): Promise<string | undefined> {
  const records = await resolveSrv(`_caldavs._tcp.${domain}`).catch(() => []);
  const [first] = records.sort((a, b) => (a.priority ?? 0) - (b.priority ?? 0));
  const host = hostName(first?.name ?? '');
  const services = mailServiceIds.flatMap((id) => addresses[`${id}Caldav`] ?? []);
  const known = [domain, ...services.map((server) => new URL(server).hostname)];
  if (!first || !host || !known.some((name) => isSameSite(host, name))) return undefined;
  return `https://${host}${first.port && first.port !== 443 ? `:${first.port}` : ''}`;
}

/** The calendars of the account at an address; nothing when no calendar server answers there. */
export async function discoverCalDav(client: CalDavClient, start: string): Promise<FoundAccount | undefined> {
  const entry = await find(client, start, '0', principalRequest);
  if (!entry) return undefined;
  const principal = hrefOf(entry, 'current-user-principal')?.href ?? entry.url;
  const person = await find(client, principal, '0', homeRequest);
  const home = person && hrefOf(person, 'calendar-home-set');
  if (!home) return undefined;
  const calendars = await listCalendars(client, home);
  if (!calendars?.length) return undefined;
  const usual = hrefOf(person, 'schedule-default-calendar-url');
  return {
    server: home.origin,
    home: pathOf(home),
    calendars,
    writeHref: calendarToWrite(calendars, usual && pathOf(usual)),
    address: addressOf(person.responses[0]?.prop),
  };
}

/** Those that lie under the account's home now; nothing when the server does not tell. */
export async function listCalendars(client: CalDavClient, home: URL): Promise<DavCalendar[] | undefined> {
  const listed = await find(client, home.href, '1', calendarsRequest);
  return listed?.responses.flatMap((response) => calendarOf(response, listed.url, home.origin) ?? []);
}

async function find(client: CalDavClient, url: string, depth: '0' | '1', body: string): Promise<Found | undefined> {
  const answer = await client.send('PROPFIND', url, { depth, body });
  const { status } = answer;
  // One that is down, or takes no more tries, says nothing of the account, not even that there is none.
  if (status === 401 || status === 403 || status === 429 || status >= 500) throw davError(status, 'The account');
  return status === 207 ? { url: answer.url, responses: await readMultistatus(answer.text) } : undefined;
}

function hrefOf({ url, responses }: Found, property: string): URL | undefined {
  return davUrl(davHrefs(xmlChild(responses[0]?.prop, property))[0], url);
}

export function pathOf({ pathname, search }: URL): string {
  return pathname + search;
}

/** Scheduling boxes and lists of tasks are none, nor is one of which the account may know only when it is busy. */
function calendarOf({ href, prop }: DavResponse, base: string, origin: string): DavCalendar | undefined {
  const url = davUrl(href, base);
  const kinds = xmlChild(prop, 'supported-calendar-component-set')?.kids ?? [];
  const holdsEvents =
    kinds.length === 0 || kinds.some((kind) => xmlAttr(kind.attributes, 'name')?.toUpperCase() === 'VEVENT');
  if (!url || url.origin !== origin || !holdsEvents || !xmlChild(xmlChild(prop, 'resourcetype'), 'calendar')) {
    return undefined;
  }
  const rights = xmlChild(prop, 'current-user-privilege-set')?.kids.flatMap(({ kids }) => kids.map(({ name }) => name));
  const writable = !rights || rights.some((name) => /^(write|write-content|all)$/.test(name));
  // Asked for its appointments, the server would refuse, as if the password were wrong.
  if (!writable && rights.includes('read-free-busy') && !rights.includes('read')) return undefined;
  return { path: pathOf(url), name: xmlText(prop, 'displayname') ?? '', writable };
}

export function isAmong(calendars: readonly DavCalendar[], wanted: string | undefined): boolean {
  const bare = (path: string) => path.replace(/\/$/, '');
  return !!wanted && calendars.some(({ path }) => bare(path) === bare(wanted));
}

export function calendarToWrite(calendars: readonly DavCalendar[], usual: string | undefined): string | undefined {
  const writable = calendars.filter((calendar) => calendar.writable);
  const chosen =
    writable.find((calendar) => isAmong([calendar], usual)) ??
    writable.find(({ name }) => usualNames.test(name)) ??
    writable[0];
  return chosen?.path;
}

function addressOf(prop: XmlNode | undefined): string | undefined {
  const mails = davHrefs(xmlChild(prop, 'calendar-user-address-set')).filter((href) => /^mailto:/i.test(href));
  return mails.map((href) => emailAddressOf(href.slice('mailto:'.length))).find(Boolean);
}
