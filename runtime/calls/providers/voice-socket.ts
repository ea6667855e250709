import { type RawData, WebSocket } from 'ws';
import { isPlainObject, type JsonObject, tryParseJson, wellFormedJson } from '../../../common/json.ts';
import { isLoopbackUrl } from '../../../common/models/server-base-url.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { KeepAlive } from '../../devices/keep-alive.ts';
import type { Services } from '../../services.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';

const maxFrameBytes = 16 * mebibyte;
// Somebody is listening: after four silent intervals another voice takes over.
const pingMs = 3 * secondMs;

export const voiceTexts = {
  cancelled: 'The realtime session was cancelled.',
  silent: 'The realtime model did not answer.',
  unreachable: 'The realtime model could not be reached.',
  keyRefused: 'The realtime model refused the API key.',
  noModel: 'This realtime model is not available for the account.',
  rateLimited: 'The realtime model is rate limited right now.',
  failed: 'The realtime connection failed.',
  closed: 'The realtime connection closed.',
};

const refusals: Record<number, string> = {
  401: voiceTexts.keyRefused,
  403: voiceTexts.keyRefused,
  404: voiceTexts.noModel,
  429: voiceTexts.rateLimited,
};

export interface ProviderAccess {
  services: Pick<Services, 'clock' | 'outside'>;
  key: string;
  model: string;
  /** The voice, for the device that plays it. */
  play(pcm: Uint8Array): void;
  /** Of the account's server, without a slash at its end. */
  baseUrl: string;
  openingMs?: number;
}

/** An open line to the provider. Once it has closed, nothing more is sent. */
export interface VoiceLine {
  send(message: object): void;
  close(): void;
}

/** How a provider confirms a session, and what speaks its protocol from then on. */
interface Opening<Session> {
  url: string;
  headers: Record<string, string>;
  /** What we say first. */
  setup?: object;
  /** Throws when the frame is a refusal. */
  confirms(frame: JsonObject): boolean;
  begin(line: VoiceLine): Session;
  /** What a close means before the session is confirmed. */
  closeTexts: Record<number, string>;
}

/** A socket that ends when the provider falls silent. Whoever dials listens to its errors at once. */
export function dialProvider(
  { clock, outside }: ProviderAccess['services'],
  url: string,
  headers: Record<string, string>,
): WebSocket {
  if (outside.env.OSTREL_TEST_DATA && !isLoopbackUrl(url)) throw new Error(voiceTexts.unreachable);
  const socket = new WebSocket(url, { headers, maxPayload: maxFrameBytes, perMessageDeflate: false });
  const keepAlive = new KeepAlive(clock, undefined, pingMs);
  let localAddress: string | undefined;
  return socket
    .on('upgrade', (response) => {
      localAddress = response.socket.localAddress;
    })
    .on('open', () => keepAlive.add(socket, localAddress));
}

/** Resolves once the provider has confirmed the session. `closed` is told once, and only of a session that was. */
export function openVoiceSocket<Session extends { handle(frame: JsonObject): void; ended(): void }>(
  { services, openingMs = 15 * secondMs }: ProviderAccess,
  { url, headers, setup, confirms, begin, closeTexts }: Opening<Session>,
  events: Pick<VoiceEvents, 'error' | 'closed'>,
  signal?: AbortSignal,
): Promise<Session> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(new Error(voiceTexts.cancelled));
    const socket = dialProvider(services, url, headers);
    let session: Session | undefined;
    let over = false;

    const fail = (text: string) => {
      if (over || session) return;
      over = true;
      settle();
      socket.terminate();
      reject(new Error(text));
    };
    const cancel = () => fail(voiceTexts.cancelled);
    const timer = setTimeout(() => fail(voiceTexts.silent), openingMs).unref();
    const settle = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    };
    const end = (reason?: string) => {
      if (over) return;
      over = true;
      socket.close(1000);
      session?.ended();
      events.closed(reason);
    };
    const line: VoiceLine = {
      send(message) {
        if (over) return;
        try {
          socket.send(wellFormedJson(message));
        } catch {
          end(voiceTexts.closed);
        }
      },
      close: () => end(),
    };
    const confirm = (frame: JsonObject) => {
      try {
        if (!confirms(frame)) return;
      } catch (refusal) {
        return fail((refusal as Error).message);
      }
      settle();
      session = begin(line);
      resolve(session);
    };

    signal?.addEventListener('abort', cancel);
    socket
      .on('open', () => {
        if (setup) line.send(setup);
      })
      .on('message', (data) => {
        const frame = over ? undefined : readFrame(data);
        if (!frame) return;
        if (session) session.handle(frame);
        else confirm(frame);
      })
      .on('unexpected-response', (_, { statusCode = 0 }) => fail(refusals[statusCode] ?? voiceTexts.unreachable))
      .on('error', () => {
        if (session && !over) events.error(voiceTexts.failed);
        else fail(voiceTexts.unreachable);
      })
      .on('close', (code) => {
        if (session) end(code === 1000 ? undefined : voiceTexts.closed);
        else fail(closeTexts[code] ?? voiceTexts.closed);
      });
  });
}

export function readFrame(data: RawData): JsonObject | undefined {
  const frame = tryParseJson(data.toString());
  return isPlainObject(frame) ? frame : undefined;
}
