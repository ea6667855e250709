import { withoutEnd } from './text/without-end.ts';

const webSchemes = new Set(['http:', 'https:', 'ws:', 'wss:', 'ftp:']);
/** "example.org:8080" begins with a host and its port, not with a scheme. */
const leadingScheme = /^[a-z][a-z0-9+.-]*:(?!\d+(?:[/?#]|$))/i;
/** Under a country code these make a name that somebody can own only with one more label. */
const secondLevels = 'co com net org gov edu ac or ne go gv ltd plc me nom'.split(' ');
const nearbyHost =
  /^(localhost|\[::1\]|\[fd[0-9a-f]{2}:.*|.+\.local|(127|10)(\.\d+){3}|(192\.168|172\.(1[6-9]|2\d|3[01]))(\.\d+){2})$/;

/** Lower case, without IPv6 brackets, trailing dots and a leading "www.". */
export function normalizeHost(host: string): string {
  const name = withoutEnd(host.trim().toLowerCase(), /\./);
  return name.replace(/^\[(.*)\]$/, '$1').replace(/^www\./, '');
}

/** The host that an address leads to with its port, however both are spelt. The ports that browsers take by themselves are none. */
export function hostAndPort({ hostname, port }: URL): string {
  return normalizeHost(hostname) + (port === '' || port === '80' || port === '443' ? '' : `:${port}`);
}

/** The normalised host of a web address, which may lack its scheme; empty for anything else. */
export function urlHost(address: string): string {
  const text = address.trim();
  const url = tryParseUrl(leadingScheme.test(text) ? text : `https://${text}`);
  return url && webSchemes.has(url.protocol) ? normalizeHost(url.hostname) : '';
}

/** Whether the host is one of the domains or lies under one. */
export function domainAllowed(domains: readonly string[], host: string): boolean {
  const wanted = normalizeHost(host);
  return domains.map(normalizeHost).some((domain) => domain && (wanted === domain || wanted.endsWith(`.${domain}`)));
}

/** This PC, or one in its own network, as a URL's `hostname` has it. */
export function isNearbyHost(hostname: string): boolean {
  return nearbyHost.test(hostname);
}

/** Lower case, with at least two labels. */
export function isHostName(text: string): boolean {
  const labels = text.split('.');
  const areValid = labels.every((label) => /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/.test(label));
  return text.length <= 253 && labels.length >= 2 && areValid;
}

/** The part of a name that somebody owns: "a.co.uk" of "mx.a.co.uk". */
export function baseDomain(host: string): string {
  const labels = host.split('.');
  const isLong = labels.length >= 3 && labels.at(-1)?.length === 2 && secondLevels.includes(labels.at(-2) ?? '');
  return labels.slice(isLong ? -3 : -2).join('.');
}

/** An address as people type it: without a scheme it is a secure one of the web. */
export function withScheme(address: string): string {
  return /^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`;
}

export function tryParseUrl(address: string, base?: string): URL | undefined {
  try {
    return new URL(address, base);
  } catch {
    return undefined;
  }
}
