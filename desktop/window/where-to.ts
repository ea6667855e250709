import { readShellAddress, shellAddress } from '../../common/desktop/shell-addresses.ts';

export const pageAddress = shellAddress('app', 'app', '/index.html');

/** The window shows the app's page and nothing else. What the page embeds comes from our own addresses too. */
export function mayOpen(address: string, frame: 'top' | 'inner'): boolean {
  const { scheme, host } = readShellAddress(address) ?? {};
  if (scheme === 'app') return host === 'app';
  return frame === 'inner' && scheme !== undefined;
}

/** For the person's own browser or mail program. Nothing for what none of them should be handed. */
export function outsideAddress(address: unknown): string | undefined {
  if (typeof address !== 'string' || address.length > 8192 || !URL.canParse(address)) return undefined;
  const { protocol, href } = new URL(address);
  const isForOthers = ['http:', 'https:', 'mailto:'].includes(protocol) && !readShellAddress(href);
  return isForOthers ? href : undefined;
}
