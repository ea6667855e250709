// The desktop app's own addresses. Browsers know no scheme of ours, so each is a host under a name that nobody can own:
// what stands for `ot-file://<id>/a` is https://<id>.ot-file.ostrel.invalid/a. No request to one leaves the desktop process.

const schemes = ['app', 'ot-sandbox', 'ot-file'] as const;
export type ShellScheme = (typeof schemes)[number];

export interface ShellAddress {
  scheme: ShellScheme;
  host: string;
  /** From its first slash. */
  path: string;
}

const top = 'ostrel.invalid';

export const appPageAddress = shellAddress('app', 'app', '/index.html');

export function shellAddress(scheme: ShellScheme, host: string, path = '/'): string {
  return `https://${host}.${scheme}.${top}${path}`;
}

export function readShellAddress(address: string): ShellAddress | undefined {
  const { protocol, hostname, port, pathname } = URL.canParse(address) ? new URL(address) : new URL('about:blank');
  if (protocol !== 'https:' || port || !hostname.endsWith(`.${top}`)) return undefined;
  const [host = '', name, ...more] = hostname.slice(0, -top.length - 1).split('.');
  const scheme = schemes.find((known) => known === name);
  return scheme && host && more.length === 0 ? { scheme, host, path: pathname } : undefined;
}
