import { getDomain } from 'tldts';
import { tryParseUrl } from '../../common/web-hosts.ts';

const leadingScheme = /^[a-z][a-z0-9+.-]*:\/\//i;

export function hostOfAddress(address: string): string | undefined {
  return hostOf(urlOf(address.toLowerCase(), 'http'));
}

/** The host without "www", when it can be a site's. */
export function siteHost(address: string): string | undefined {
  const host = hostOfAddress(address)?.replace(/^www\d*\./, '');
  return host?.includes('.') || host?.startsWith('[') ? host : undefined;
}

/** The part of a host that one owner holds, by the public suffix list: "example.co.uk" of "login.example.co.uk". */
export function registrableDomain(address: string): string | undefined {
  const host = siteHost(address);
  return host && (getDomain(host, { allowPrivateDomains: true, validateHostname: false }) ?? host);
}

/** By which a question names a site, and a step finds it again. */
export function siteOf(address: string): string {
  return registrableDomain(address) ?? hostOfAddress(address) ?? '';
}

/** The host of a plain http(s) address. One with a user name or a backslash may not lead where it seems to. */
export function webHost(address: string): string | undefined {
  const url = address.includes('\\') ? undefined : urlOf(address, 'https');
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? hostOf(url) : undefined;
}

/** How well a page's host fits a login's source: 2 for the same host, 1 for another one of the same owner, else 0. */
export function siteMatchScore(host: string, source: string): 0 | 1 | 2 {
  const site = webHost(source);
  if (!site) return 0;
  if (site === host) return 2;
  return registrableDomain(host) === registrableDomain(site) ? 1 : 0;
}

/** Whether what was saved for this source may be entered at the host without a question. */
export function isOwnHost(host: string, source: string): boolean {
  const own = siteHost(webHost(source) ?? '');
  return own !== undefined && own === siteHost(host);
}

/** The sites among what a secret came from: agents may note anything there, such as "chat" or ".env". */
export function siteSources(...sources: (string | null | undefined)[]): string[] {
  return sources.flatMap((source) => {
    const host = source && webHost(source) && siteHost(source);
    return source && host && !host.startsWith('.') ? source : [];
  });
}

function urlOf(address: string, scheme: string): URL | undefined {
  const text = address.trim();
  if (!text || /\s/.test(text)) return undefined;
  return tryParseUrl(leadingScheme.test(text) ? text : `${scheme}://${text}`);
}

function hostOf(url: URL | undefined): string | undefined {
  return url?.hostname.replace(/\.$/, '') || undefined;
}
