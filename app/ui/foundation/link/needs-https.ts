import { session } from './session.ts';

/** Names the HTTPS address where there is one, and else how to get it. */
export function needsHttps(what = 'This'): string {
  const url = session.value?.secureUrl;
  const way = url ? `open ${url}` : 'use the PC, or set up Tailscale Serve there';
  return `${what} needs HTTPS: ${way}.`;
}
