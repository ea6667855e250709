import { OstrelError } from '../../../common/errors.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { isPortTaken } from '../../net/incoming/listen.ts';
import type { Services } from '../../services.ts';
import { AudioPortServer } from './audio-port-server.ts';
import { newPortToken, storedPortToken } from './audio-port-token.ts';

interface AudioPortInfo {
  on: boolean;
  url?: string;
  token?: string;
}

/** Listens for other programs as long as the settings want it. */
export class AudioPort {
  #server?: AudioPortServer;
  /** Why it does not listen. */
  #failure?: OstrelError;
  #changing: Promise<unknown> = Promise.resolve();
  #unfollow?: () => void;

  constructor(private readonly services: Services) {}

  start(): void {
    this.#unfollow ??= this.services.bus.on('settings.updated', () => this.#follow());
    this.#follow();
  }

  stop(): void {
    this.#unfollow?.();
    this.#unfollow = undefined;
    this.#server?.close();
    this.#server = undefined;
  }

  async info({ withToken, rotate }: { withToken: boolean; rotate: boolean }): Promise<AudioPortInfo> {
    await this.#changing;
    const made = rotate ? await newPortToken(this.services) : undefined;
    if (this.#failure) throw this.#failure;
    const token = withToken
      ? (made ?? (await storedPortToken(this.services)) ?? (await newPortToken(this.services)))
      : undefined;
    return { on: this.#server !== undefined, ...(this.#server && { url: this.#server.url }), ...(token && { token }) };
  }

  #follow(): void {
    const { log } = this.services;
    this.#changing = this.#changing.then(() => guardedAsync(log, 'audio port did not open', () => this.#apply()));
  }

  async #apply(): Promise<void> {
    const { audioPort: isWanted = false, audioPortNumber: port } = this.services.settings.get().calls ?? {};
    const isOn = isWanted && this.#unfollow !== undefined;
    if (isOn && this.#server && (port === undefined || port === this.#server.port)) return;
    this.#server?.close();
    this.#server = undefined;
    this.#failure = undefined;
    if (!isOn) return;
    try {
      const server = await AudioPortServer.listen(this.services, port ?? 0);
      if (this.#unfollow) this.#server = server;
      else server.close();
    } catch (error) {
      this.#failure = new OstrelError('unavailable', failureText(error, port));
      throw error;
    }
  }
}

function failureText(error: unknown, port: number | undefined): string {
  if (port === undefined || !isPortTaken(error)) return 'The Audio Port could not open.';
  return `Another program has port ${port}. Change "audioPortNumber" in settings.json, or take it out for any free port.`;
}
