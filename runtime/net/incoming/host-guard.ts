import { isIP } from 'node:net';
import { hostname } from 'node:os';
import type { Clock } from '../../../common/time/clock.ts';
import { isLoopback } from './addresses.ts';

const rereadMs = 5000;
const maxHost = 255;

/** Keeps out pages of other sites, also those whose name was pointed at this computer's address. */
export class HostGuard {
  #served = new Set<string>();
  #ownName?: { name: string; readAt: number };

  constructor(private readonly sources: { clock: Clock; hostname?(): string; extra?(): string[] }) {}

  /** The web app's addresses; the https ones are names under which a proxy on this computer forwards to it. */
  setServed(urls: string[]): void {
    const https = urls.map((url) => URL.parse(url)).filter((url) => url?.protocol === 'https:');
    this.#served = new Set(https.flatMap((url) => hostOf(url?.host) ?? []));
  }

  isServed(value: string | undefined): boolean {
    const host = hostOf(value);
    return host !== undefined && (this.#served.has(host) || /.\.ts\.net$/.test(host));
  }

  allows(value: string | undefined): boolean {
    const host = hostOf(value);
    if (host === undefined) return false;
    if (host === 'localhost' || isIP(host) !== 0 || this.isServed(value)) return true;
    return this.sources.extra?.().some((name) => hostOf(name) === host) || this.#isOwnName(host);
  }

  /** The page must come from where it asks, or from a proxy's name for that. Any address at all may be a stranger's website. */
  allowsOrigin(origin: string | undefined, host: string | undefined): boolean {
    if (origin === undefined) return true;
    const url = URL.parse(origin);
    const from = url?.protocol === 'http:' || url?.protocol === 'https:' ? hostOf(url.host) : undefined;
    const asked = hostOf(host);
    if (from === undefined || asked === undefined) return false;
    return from === asked || this.#served.has(from) || [from, asked].every(isThisComputer);
  }

  #isOwnName(host: string): boolean {
    const now = this.sources.clock.now();
    if (!this.#ownName || Math.abs(now - this.#ownName.readAt) >= rereadMs) {
      this.#ownName = { name: (this.sources.hostname ?? hostname)().trim().toLowerCase(), readAt: now };
    }
    return host === this.#ownName.name || host === `${this.#ownName.name}.local`;
  }
}

function isThisComputer(host: string): boolean {
  return host === 'localhost' || isLoopback(host);
}

/** Lower case, without port, brackets or trailing dot; nothing for what is no host. */
function hostOf(value: string | undefined): string | undefined {
  const text = value?.trim().toLowerCase() ?? '';
  if (text.length > maxHost) return undefined;
  const found = /^(?:\[([\da-f:.]+)\]|([a-z\d.-]+?)\.?)(?::\d{1,5})?$/.exec(text);
  return found?.[1] ?? found?.[2];
}
