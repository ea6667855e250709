import { WebSocket } from 'ws';
import { errorText } from '../../../../common/errors.ts';
import { type JsonObject, wellFormedJson } from '../../../../common/json.ts';
import { redactTokens } from '../../../../common/redaction/redact-tokens.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { dialProvider, type ProviderAccess, readFrame } from '../voice-socket.ts';
import type { LivePass } from './create-live-call.ts';

const triesAtOnce = 5;
const triesWithinMs = 15 * secondMs;
const pauseMs = 500;
const maxWaiting = 200;

interface Listener {
  event(event: JsonObject): void;
  /** It could not be opened again. */
  lost(reason: string): void;
}

/** Steers a voice whose sound goes past this runtime. What is sent while it is down waits for it. */
export class ControlLine {
  #socket?: WebSocket;
  #waiting: string[] = [];
  #tries: number[] = [];
  #pause?: NodeJS.Timeout;
  #closed = false;

  constructor(
    private readonly services: ProviderAccess['services'],
    private readonly url: string,
    private readonly pass: LivePass,
    private readonly listener: Listener,
  ) {
    this.#connect();
  }

  send(message: object): void {
    if (this.#closed) return;
    const text = wellFormedJson(message);
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(text);
    else this.#waiting = [...this.#waiting, text].slice(-maxWaiting);
  }

  /** The provider is told to end the call, also when the line is down right now. */
  close(): void {
    if (this.#closed) return;
    this.send({ type: 'session.close' });
    this.#closed = true;
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.close(1000, 'call ended');
  }

  #connect(): void {
    const now = this.services.clock.now();
    this.#tries = [...this.#tries.filter((at) => now - at < triesWithinMs), now];
    let socket: WebSocket;
    try {
      socket = dialProvider(this.services, this.url, this.pass.headers);
    } catch (error) {
      this.#lost(errorText(error));
      return;
    }
    this.#socket = socket;
    socket
      .on('open', () => {
        for (const text of this.#waiting.splice(0)) socket.send(text);
        if (this.#closed) socket.close(1000, 'call ended');
      })
      .on('message', (data) => {
        const event = this.#closed ? undefined : readFrame(data);
        if (event) this.listener.event(event);
      })
      .on('error', () => {})
      .on('close', (code, reason) => this.#lost(`sideband closed (${code}${reason.length > 0 ? `: ${reason}` : ''})`));
  }

  #lost(why: string): void {
    clearTimeout(this.#pause);
    // After the end, a last try still brings the provider the news.
    if (this.#closed && this.#waiting.length === 0) return;
    if (this.#tries.length < triesAtOnce) {
      this.#pause = setTimeout(() => this.#connect(), pauseMs * (this.#tries.length - 1)).unref();
    } else if (!this.#closed) {
      this.#closed = true;
      this.listener.lost(redactTokens(`The call's control line was lost: ${why}`, this.pass.secrets));
    }
  }
}
