import type { IncomingMessage } from 'node:http';
import { isLoopback, isSecureRemote, normalizeAddress } from './addresses.ts';

export interface RequestFacts {
  url: URL;
  /** As it was sent: the URL parser would fold "/%2e%2e/x" into "/x". */
  path: string;
  remote: string;
  local: string;
  localPort?: number;
  /** From this computer itself, not through a proxy on it. */
  loopback: boolean;
  /** From this computer or over the tailnet. */
  secure: boolean;
}

const forwardingHeaders = ['x-forwarded-for', 'x-forwarded-host', 'forwarded', 'tailscale-user-login'];

/** Nothing when the request target cannot be read. */
export function readRequestFacts(
  { url: target = '/', socket, headers }: IncomingMessage,
  isServed: (host: string | undefined) => boolean,
): RequestFacts | undefined {
  const relative = target.startsWith('/');
  const url = URL.parse(relative ? `http://localhost${target}` : target);
  if (!url) return undefined;
  const remote = normalizeAddress(socket.remoteAddress);
  const local = normalizeAddress(socket.localAddress);
  const forwarded = forwardingHeaders.some((name) => name in headers) || isServed(headers.host);
  return {
    url,
    path: relative ? target.replace(/[?#].*$/s, '') : url.pathname,
    remote,
    local,
    localPort: socket.localPort,
    loopback: isLoopback(remote) && !forwarded,
    secure: isSecureRemote(remote, local),
  };
}

/** Without the query, and without the token that an engine's MCP address carries in its path. */
export function logPath({ url = '/' }: IncomingMessage): string {
  return url
    .replace(/\?.*$/s, '')
    .replace(/^\/mcp\/.+/s, '/mcp/…')
    .slice(0, 200);
}
