import type { Clock } from '../../../common/time/clock.ts';
import type { Environment } from '../../outside/addresses.ts';
import { ipv4Addresses } from '../listener/own-addresses.ts';
import { readServeStatus, tailscaleServeUrls } from './tailscale-serve.ts';

const rereadMs = 30_000;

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

/** The safest first. */
function serverUrls({ port, bind, https }: { port: number; bind: string; https: string[] }): string[] {
  const { lan, tailnet } = ipv4Addresses();
  const hosts = bind === 'localhost' ? [] : [...(bind === 'lan' ? lan : []), ...tailnet];
  return [...new Set([...https, ...['localhost', ...hosts].map((host) => `http://${host}:${port}`)])];
}
