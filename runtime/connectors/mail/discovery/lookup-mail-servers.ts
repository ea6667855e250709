import type { MxRecord } from 'node:dns';
import { resolveMx } from 'node:dns/promises';
import { isLoopbackUrl } from '../../../../common/models/server-base-url.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { baseDomain, isHostName } from '../../../../common/web-hosts.ts';
import { bodyWithin } from '../../../net/outgoing/bytes-within.ts';
import type { Outside } from '../../../outside/outside.ts';
import type { MailServer } from '../../../storage/connectors/connector.ts';
import { asciiDomain } from '../mime/mail-address.ts';
import { presetForDomain, presetForHost } from './mail-presets.ts';
import { readAutoconfig } from './read-autoconfig.ts';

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
