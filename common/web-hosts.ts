const webSchemes = new Set(['http:', 'https:', 'ws:', 'wss:', 'ftp:']);
/** "example.org:8080" begins with a host and its port, not with a scheme. */
const leadingScheme = /^[a-z][a-z0-9+.-]*:(?!\d+(?:[/?#]|$))/i;

/** Lower case, without IPv6 brackets, trailing dots and a leading "www.". */
export function normalizeHost(host: string): string {
  return host
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.+$/, '')
    .replace(/^www\./, '');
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

export function tryParseUrl(address: string, base?: string): URL | undefined {
  try {
    return new URL(address, base);
  } catch {
    return undefined;
  }
}
