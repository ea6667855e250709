// The desktop app's own addresses. Browsers know no scheme of ours, so what stands for `ot-file://<id>/a` is
// https://<id>.ot-file.invalid/a, a name that nobody can own. No request to one leaves the desktop process. Each scheme is
// a site of its own, so the browser keeps an agent's mini-app in another process than the app's page.

import { mebibyte } from '../sizes.ts';

const schemes = ['app', 'ot-sandbox', 'ot-file'] as const;
type ShellScheme = (typeof schemes)[number];

/** What one answer holds. The browser ends over a message of 100 MB, and base64 adds a third. */
export const wholeAnswerLimit = 64 * mebibyte;

export interface ShellAddress {
  scheme: ShellScheme;
  host: string;
  /** From its first slash. */
  path: string;
}

export const shellPatterns = schemes.map((scheme) => `https://*.${scheme}.invalid/*`);

export function shellAddress(scheme: ShellScheme, host: string, path = '/'): string {
  return `https://${host}.${scheme}.invalid${path}`;
}

export function readShellAddress(address: string): ShellAddress | undefined {
  const { protocol, hostname, port, pathname } = URL.canParse(address) ? new URL(address) : new URL('about:blank');
  const [host = '', name, top, ...more] = hostname.split('.');
  const scheme = schemes.find((known) => known === name);
  if (protocol !== 'https:' || port || !scheme || !host || top !== 'invalid' || more.length > 0) return undefined;
  return { scheme, host, path: pathname };
}
