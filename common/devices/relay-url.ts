import { withoutEnd } from '../text/without-end.ts';
import { isNearbyHost } from '../web-hosts.ts';

const maxLength = 300;
const address = /^(wss?):\/\/(\[[0-9a-f:]+\]|[a-z0-9.-]+)(?::(\d{1,5}))?(\/[a-z0-9._~/-]*)?$/i;
const hostLabel = /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/;

/** The one spelling of a meeting server's address. Unencrypted `ws` reaches only this PC and its own network. */
export function normalizeRelayUrl(text: string): string | undefined {
  const trimmed = text.trim();
  const [, rawScheme, rawHost, rawPort, path = ''] = (trimmed.length <= maxLength && address.exec(trimmed)) || [];
  if (!rawScheme || !rawHost) return undefined;
  const scheme = rawScheme.toLowerCase();
  const host = rawHost.toLowerCase();
  if (!host.startsWith('[') && !host.split('.').every((label) => hostLabel.test(label))) return undefined;
  if (scheme === 'ws' && !isNearbyHost(host)) return undefined;

  const defaultPort = scheme === 'wss' ? 443 : 80;
  const port = Number(rawPort ?? defaultPort);
  if (port < 1 || port > 65535) return undefined;
  return `${scheme}://${host}${port === defaultPort ? '' : `:${port}`}${withoutEnd(path, /\//)}`;
}
