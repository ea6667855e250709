import { tryParseUrl } from '../../../common/web-hosts.ts';

/** Under each of these, every subdomain is somebody else's site. */
const sharedHostSuffixes = `github.io gitlab.io bitbucket.io herokuapp.com blogspot.com wordpress.com tumblr.com
  netlify.app vercel.app pages.dev workers.dev web.app firebaseapp.com appspot.com azurewebsites.net
  azurestaticapps.net cloudfront.net s3.amazonaws.com onrender.com fly.dev glitch.me myshopify.com wixsite.com
  webflow.io surge.sh readthedocs.io ngrok.io ngrok-free.app replit.app repl.co duckdns.org`.split(/\s+/);

/** Under a country's domain these form a suffix of their own, as in "co.uk". */
const countrySecondLevels = 'co com net org gov edu ac or ne go gv mil'.split(' ');

const leadingScheme = /^[a-z][a-z0-9+.-]*:\/\//i;

export function hostOfAddress(address: string): string | undefined {
  return hostOf(urlOf(address.toLowerCase(), 'http'));
}

/** The host without "www", when it can be a site's. */
export function siteHost(address: string): string | undefined {
  const host = hostOfAddress(address)?.replace(/^www\d*\./, '');
  return host?.includes('.') || host?.startsWith('[') ? host : undefined;
}

/** The part of a host that one owner holds: "example.co.uk" of "login.example.co.uk". */
export function registrableDomain(address: string): string | undefined {
  const host = siteHost(address);
  if (!host || /^(?:\[|\d+(?:\.\d+){3}$)/.test(host)) return host;
  const labels = host.split('.');
  const shared = sharedHostSuffixes.find((suffix) => host === suffix || host.endsWith(`.${suffix}`));
  const suffixLabels = shared?.split('.').length ?? (isCountrySuffix(labels.slice(-2)) ? 2 : 1);
  return labels.slice(-suffixLabels - 1).join('.');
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

/** How well a page's host fits a login's source: 2 for the same host, 1 for a host of that site, else 0. */
export function siteMatchScore(host: string, source: string): 0 | 1 | 2 {
  const site = webHost(source);
  if (!site) return 0;
  if (site === host) return 2;
  const isSuffix = sharedHostSuffixes.includes(site) || isCountrySuffix(site.split('.'));
  return !isSuffix && host.endsWith(`.${site}`) && registrableDomain(host) === site ? 1 : 0;
}

/** Whether what was saved for this source may be entered at the host as at its own site. */
export function isOwnSite(host: string, source: string): boolean {
  const bare = (one: string) => one.replace(/^www\d*\./, '');
  return siteMatchScore(host, source) > 0 || siteMatchScore(bare(host), bare(webHost(source) ?? '')) > 0;
}

/** The sites among what a secret came from: agents may note anything there, such as "chat" or ".env". */
export function siteSources(...sources: (string | null | undefined)[]): string[] {
  return sources.flatMap((source) => {
    const host = source && webHost(source) && siteHost(source);
    return source && host && !host.startsWith('.') ? source : [];
  });
}

function isCountrySuffix([second = '', top = '', ...more]: string[]): boolean {
  return more.length === 0 && top.length === 2 && countrySecondLevels.includes(second);
}

function urlOf(address: string, scheme: string): URL | undefined {
  const text = address.trim();
  if (!text || /\s/.test(text)) return undefined;
  return tryParseUrl(leadingScheme.test(text) ? text : `${scheme}://${text}`);
}

function hostOf(url: URL | undefined): string | undefined {
  return url?.hostname.replace(/\.$/, '') || undefined;
}
