import type { MxRecord } from 'node:dns';
import { resolveMx } from 'node:dns/promises';
import {
  isMicrosoftMail,
  type MailServiceId,
  mailServiceAt,
  mailServiceOfHost,
} from '../../../../common/connectors/mail-services.ts';
import type { MailServer } from '../../../../common/connectors/mailbox-settings.ts';
import { isLoopbackUrl } from '../../../../common/models/server-base-url.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { baseDomain, domainAllowed, isHostName } from '../../../../common/web-hosts.ts';
import { bodyWithin } from '../../../net/outgoing/bytes-within.ts';
import type { Addresses } from '../../../outside/addresses.ts';
import type { Outside } from '../../../outside/outside.ts';
import { asciiDomain } from '../mime/mail-address.ts';

/** Whose servers take the mail of other domains, too. */
const microsoftHosts = ['mail.protection.outlook.com', 'outlook.com', 'mx.microsoft', 'hotmail.com'];
const googleHosts = ['google.com', 'googlemail.com', 'psmtp.com'];

const microsoftRefusal = {
  unsupported: 'Outlook and Microsoft 365 allow mail access only through Microsoft sign-in, which is not built yet.',
};

// What a provider's published document says of a server.
const encryptions = new Map<string, MailServer['tls']>([
  ['SSL', 'implicit'],
  ['STARTTLS', 'starttls'],
]);
const passwordMethods = ['password-cleartext', 'password-encrypted', 'plain'];

/** `user` only where the provider wants another login than the address. `unsupported` is a text for the person. */
export type MailLookup = { imap: MailServer; smtp: MailServer; user?: string } | { unsupported: string };

/** The ways into the network. Under test only this machine is asked. */
interface MailWeb {
  fetch: typeof fetch;
  resolveMx(domain: string): Promise<MxRecord[]>;
}

const requestMs = 10 * secondMs;
const maxDocumentBytes = 256 * 1024;

/** Finds the servers of an address: known providers, then what providers publish, then who takes the domain's mail. */
export async function lookupMailServers(
  address: string,
  outside: Outside,
  web: MailWeb = webOf(outside),
): Promise<MailLookup> {
  const { addresses } = outside;
  const domain = mailDomainOf(address);
  if (!domain) return { unsupported: 'That is not an email address.' };
  const documentsOf = (name: string) => tryAutoconfig(name, address.trim(), addresses.mailSettings, web);
  const found = presetForDomain(domain, addresses) ?? (await documentsOf(domain));
  if (found) return found;

  const host = await mailHostOf(domain, web);
  const base = baseDomain(host);
  const ownBase = base !== domain && isHostName(base) ? base : undefined;
  const byHost =
    presetForHost(host, addresses) ??
    (ownBase ? (presetForDomain(ownBase, addresses) ?? (await documentsOf(ownBase))) : undefined);
  const unsupported = `No mail server settings were found for ${domain} – enter the IMAP and SMTP servers yourself.`;
  return byHost ?? { unsupported };
}

function webOf({ env }: Outside): MailWeb {
  if (!env.OSTREL_TEST_DATA) return { fetch, resolveMx };
  return {
    fetch: async (url, init) => {
      if (!isLoopbackUrl(String(url))) throw new Error('A test reaches no other machine.');
      return fetch(url, init);
    },
    resolveMx: async () => [],
  };
}

function mailDomainOf(address: string): string | undefined {
  const [, name] = /^[^\s@]+@([^\s@]+)$/.exec(address.trim()) ?? [];
  const domain = asciiDomain(name?.toLowerCase().replace(/\.$/, '') ?? '');
  return isHostName(domain) ? domain : undefined;
}

async function tryAutoconfig(
  domain: string,
  address: string,
  listed: string,
  web: MailWeb,
): Promise<MailLookup | undefined> {
  const places = [
    `${listed}/v1.1/${domain}`,
    `https://autoconfig.${domain}/mail/config-v1.1.xml`,
    `https://${domain}/.well-known/autoconfig/mail/config-v1.1.xml`,
  ];
  for (const url of places) {
    const found = readAutoconfig(await fetchAutoconfig(url, web), address, domain);
    if (found) return found;
  }
  return undefined;
}

/** Empty for whatever cannot be had, or did not come encrypted all the way. */
async function fetchAutoconfig(url: string, web: MailWeb): Promise<string> {
  try {
    const headers = { accept: 'application/xml, text/xml' };
    const response = await web.fetch(url, { headers, signal: AbortSignal.timeout(requestMs) });
    const isSafe = response.url.startsWith('https:') || (isLoopbackUrl(url) && isLoopbackUrl(response.url));
    const bytes = await bodyWithin(response, maxDocumentBytes);
    return bytes && response.ok && isSafe ? bytes.toString() : '';
  } catch {
    return '';
  }
}

/** The first host that takes the domain's mail; empty when there is none. */
async function mailHostOf(domain: string, web: MailWeb): Promise<string> {
  const asked = web.resolveMx(domain).catch(() => []);
  const records = (await waitAtMost(requestMs, asked)) ? await asked : [];
  const [first] = records.toSorted((a, b) => a.priority - b.priority);
  return first?.exchange.toLowerCase().replace(/\.$/, '') ?? '';
}

function presetForDomain(domain: string, addresses: Addresses): MailLookup | undefined {
  return isMicrosoftMail(domain) ? microsoftRefusal : serversOf(mailServiceAt(domain), addresses);
}

/** By the host that takes a domain's mail. */
function presetForHost(host: string, addresses: Addresses): MailLookup | undefined {
  if (domainAllowed(microsoftHosts, host)) return microsoftRefusal;
  return serversOf(domainAllowed(googleHosts, host) ? 'gmail' : mailServiceOfHost(host), addresses);
}

function serversOf(service: MailServiceId | undefined, addresses: Addresses): MailLookup | undefined {
  const [imap, smtp] = service ? [addresses[`${service}Imap`], addresses[`${service}Smtp`]] : [];
  return imap && smtp ? { imap: serverAt(imap), smtp: serverAt(smtp) } : undefined;
}

function serverAt(address: string): MailServer {
  const { protocol, hostname, port } = new URL(address);
  return { host: hostname, port: Number(port), tls: protocol.endsWith('s:') ? 'implicit' : 'starttls' };
}

interface FoundServer {
  server: MailServer;
  /** Only where the provider wants another login than the address. */
  user?: string;
}

/** The servers of a document that a provider publishes; none unless it names both. */
function readAutoconfig(xml: string, address: string, domain: string): MailLookup | undefined {
  const find = (name: string, type: string) => {
    for (const block of elementsOf(xml, name, type)) {
      const found = autoconfigServer(block, address, domain);
      if (found) return found;
    }
    return undefined;
  };
  const [imap, smtp] = [find('incomingServer', 'imap'), find('outgoingServer', 'smtp')];
  return imap && smtp && { imap: imap.server, smtp: smtp.server, ...(imap.user && { user: imap.user }) };
}

function autoconfigServer(block: string, address: string, domain: string): FoundServer | undefined {
  const textOf = (name: string) => [...elementsOf(block, name)][0]?.trim() ?? '';
  const host = textOf('hostname').replaceAll('%EMAILDOMAIN%', domain).toLowerCase();
  const port = Number(textOf('port'));
  const tls = encryptions.get(textOf('socketType').toUpperCase());
  const methods = [...elementsOf(block, 'authentication')].map((method) => method.trim().toLowerCase());
  const takesPassword = methods.length === 0 || methods.some((method) => passwordMethods.includes(method));
  if (!isHostName(host) || !(Number.isInteger(port) && port >= 1 && port <= 65_535) || !tls || !takesPassword) {
    return undefined;
  }
  const server = { host, port, tls };
  return textOf('username') === '%EMAILLOCALPART%' ? { server, user: address.split('@')[0] } : { server };
}

/** What stands in each such element. One pass: after an element without an end there is nothing more. */
function* elementsOf(xml: string, name: string, type?: string): Generator<string> {
  const start = new RegExp(`<${name}${type ? '(\\s[^<>]*)' : ''}>`, 'gi');
  const end = new RegExp(`</${name}\\s*>`, 'gi');
  for (let match = start.exec(xml); match; match = start.exec(xml)) {
    end.lastIndex = start.lastIndex;
    const closing = end.exec(xml);
    if (!closing) return;
    const isWanted = !type || new RegExp(`\\stype\\s*=\\s*["']${type}["']`, 'i').test(match[1] ?? '');
    if (isWanted) yield xml.slice(start.lastIndex, closing.index);
    start.lastIndex = end.lastIndex;
  }
}
