import type { SrvRecord } from 'node:dns';
import { isMicrosoftMail, mailServiceAt, mailServiceIds } from '../../../common/connectors/mail-services.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isHostName, tryParseUrl, withScheme } from '../../../common/web-hosts.ts';
import type { Addresses } from '../../outside/addresses.ts';
import { isSafeEndpoint, isSameSite } from './dav-client.ts';

interface AccountPlace {
  address: string;
  server?: string;
}

type SrvLookup = (name: string) => Promise<SrvRecord[]>;

const wellKnown = '/.well-known/caldav';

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
