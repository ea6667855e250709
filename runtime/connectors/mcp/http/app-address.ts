import { tryParseUrl } from '../../../../common/web-hosts.ts';
import { isPlainLoopback, lanOrigin } from '../../../net/outgoing/safe-url.ts';
import { McpTransportError } from '../mcp-errors.ts';
import type { McpHttpTarget } from './http-transport.ts';

/** The app's address as requests use it. Throws, in words for the person, when it is not allowed. */
export function appAddress({ url: address, home }: Pick<McpHttpTarget, 'url' | 'home'>): URL {
  const url = tryParseUrl(address);
  if (!url) throw new McpTransportError('The app address is not a valid web address.');
  if (url.username || url.password) {
    throw new McpTransportError('The app address may not contain a user name or password.');
  }
  const lan = lanOrigin(url);
  if (url.protocol !== 'https:' && !isPlainLoopback(url) && (!lan || lan !== home)) {
    throw new McpTransportError(
      lan
        ? 'Plain http:// works only for a home address you added yourself: remove this app, then add it in Settings › Apps › Add by address.'
        : 'The app address must start with https://.',
    );
  }
  url.hash = '';
  return url;
}
