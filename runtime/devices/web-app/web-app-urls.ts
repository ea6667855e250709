import { execFile } from 'node:child_process';
import { asObject, tryParseJson } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Environment } from '../../outside/addresses.ts';
import { ipv4Addresses } from '../listener/own-addresses.ts';

const rereadMs = 30_000;
const timeoutMs = 3000;
const maxOutputBytes = 256 * 1024;

interface Sources {
  clock: Clock;
  env: Environment;
  port(): number;
  bind(): string;
}

/** Where phones and browsers reach the company's pages. */
export class WebAppUrls {
  #status?: string;
  #readAt = Number.NEGATIVE_INFINITY;
  #reading?: Promise<void>;

  constructor(private readonly sources: Sources) {}

  async fresh(): Promise<string[]> {
    await this.#read();
    const { port, bind } = this.sources;
    return serverUrls({ port: port(), bind: bind(), https: this.#https() });
  }

  /** As it was last read. */
  get secure(): string | undefined {
    return this.#https()[0];
  }

  #https(): string[] {
    return tailscaleServeUrls(this.#status, this.sources.port());
  }

  async #read(): Promise<void> {
    const { clock, env } = this.sources;
    if (!this.#reading && Math.abs(clock.now() - this.#readAt) < rereadMs) return;
    this.#reading ??= readServeStatus(env).then((status) => {
      this.#status = status;
      this.#readAt = clock.now();
      this.#reading = undefined;
    });
    await this.#reading;
  }
}

/** What Tailscale publishes for this PC under https; nothing when the program is missing or fails. */
function readServeStatus(env: Environment): Promise<string | undefined> {
  return new Promise((resolve) => {
    const options = { env, timeout: timeoutMs, killSignal: 'SIGKILL', maxBuffer: maxOutputBytes } as const;
    execFile('tailscale', ['serve', 'status', '--json'], { ...options, windowsHide: true }, (error, output) =>
      resolve(error ? undefined : output),
    );
  });
}

/** The https addresses that lead to the given port of this PC. */
function tailscaleServeUrls(status: string | undefined, port: number): string[] {
  const { Web, TCP } = asObject(tryParseJson(status ?? ''));
  return Object.entries(asObject(Web)).flatMap(([name, entry]) => {
    const [, host = '', served = ''] = /^([a-z\d.-]+):(\d{1,5})$/i.exec(name) ?? [];
    const root = asObject(asObject(asObject(entry).Handlers)['/']);
    const isSecure = asObject(asObject(TCP)[served]).HTTPS === true;
    if (!host || !isSecure || localProxyPort(root.Proxy) !== port) return [];
    return `https://${host.toLowerCase()}${served === '443' ? '' : `:${served}`}`;
  });
}

function localProxyPort(target: unknown): number | undefined {
  const local = /^(?:http:\/\/)?(?:127\.0\.0\.1|localhost|\[::1\])?:?(\d{1,5})\/?$/i;
  const port = typeof target === 'string' ? local.exec(target.trim())?.[1] : undefined;
  return port === undefined ? undefined : Number(port);
}

/** The safest first. */
function serverUrls({ port, bind, https }: { port: number; bind: string; https: string[] }): string[] {
  const { lan, tailnet } = ipv4Addresses();
  const hosts = bind === 'localhost' ? [] : [...(bind === 'lan' ? lan : []), ...tailnet];
  return [...new Set([...https, ...['localhost', ...hosts].map((host) => `http://${host}:${port}`)])];
}
