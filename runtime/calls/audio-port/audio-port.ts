import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { newToken } from '../../../machine/companies/new-token.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { KeepAlive } from '../../devices/keep-alive.ts';
import { isLoopback } from '../../net/incoming/addresses.ts';
import { refuseSocket } from '../../net/incoming/answers.ts';
import { bearerToken, tokensEqual } from '../../net/incoming/bearer-token.ts';
import { boundedServer, countAsKnown } from '../../net/incoming/bounded-server.ts';
import { type Bound, isPortTaken, listenOnFirstFree } from '../../net/incoming/listen.ts';
import { runOfProof } from '../../security/agent-proof.ts';
import { audioPortSecretId } from '../../security/secrets/secret-refusal.ts';
import type { Services } from '../../services.ts';
import { AudioPortLink } from './audio-port-link.ts';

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

const path = '/calls/audio';
const host = '127.0.0.1';
const mostFrameBytes = 64 * 1024;
/** A program that hangs for four of them costs nothing more. */
const pingMs = 3 * secondMs;

/** Where programs of this PC, and nobody else, send and hear a call's sound. */
class AudioPortServer {
  readonly #links = new Set<AudioPortLink>();
  readonly #keepAlive: KeepAlive;
  readonly #endpoint = new WebSocketServer({
    noServer: true,
    clientTracking: false,
    perMessageDeflate: false,
    maxPayload: mostFrameBytes,
  });
  #bound?: Bound;

  private constructor(private readonly services: Services) {
    this.#keepAlive = new KeepAlive(services.clock, undefined, pingMs);
  }

  /** Any free port is taken for 0. */
  static async listen(services: Services, port: number): Promise<AudioPortServer> {
    const server = new AudioPortServer(services);
    server.#bound = await listenOnFirstFree(() => server.#http(), host, [port]);
    return server;
  }

  get port(): number {
    return this.#bound?.port ?? 0;
  }

  get url(): string {
    return `ws://${host}:${this.port}${path}`;
  }

  close(): void {
    for (const link of [...this.#links]) link.close('The Audio Port closed.');
    void this.#bound?.close();
    this.#bound?.server.closeAllConnections();
  }

  #http() {
    const text = 'The Audio Port speaks WebSocket at /calls/audio.';
    const server = boundedServer({}, (_, answer) => answer.writeHead(426, { 'content-type': 'text/plain' }).end(text));
    return server.on('upgrade', (request, socket, head) => {
      socket.on('error', () => socket.destroy());
      void this.#upgrade(request, socket, head).catch(() => socket.destroy());
    });
  }

  async #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const url = URL.parse(request.url ?? '', `http://${host}`);
    const refusal = await this.#refusal(request, url);
    if (refusal || !url) return refuseSocket(socket, refusal ?? 404);
    this.#endpoint.handleUpgrade(request, socket, head, (program) => {
      countAsKnown(socket);
      this.#keepAlive.add(program);
      const agentId = url.searchParams.get('agent') ?? undefined;
      const link: AudioPortLink = new AudioPortLink(program, this.services, {
        ...(agentId !== undefined && { agentId }),
        isTaken: (chatId) => [...this.#links].some((other) => other !== link && other.chatId === chatId),
        gone: () => this.#links.delete(link),
      });
      this.#links.add(link);
    });
  }

  async #refusal({ socket, headers }: IncomingMessage, url: URL | null): Promise<number | undefined> {
    if (!isLoopback(socket.remoteAddress ?? '')) return 403;
    // Only browsers send it, for a page that has no business here.
    if (headers.origin !== undefined) return 403;
    if (url?.pathname !== path) return 404;
    const token = bearerToken(headers.authorization) ?? url.searchParams.get('token');
    if (!tokensEqual(token, await storedPortToken(this.services))) return 401;
    const agentId = url.searchParams.get('agent');
    return agentId === null || runOfProof(agentId, url.searchParams.get('proof')) ? undefined : 403;
  }
}

/** Nothing when there is none yet, or when it cannot be read. */
async function storedPortToken({ secrets }: Pick<Services, 'secrets'>): Promise<string | undefined> {
  return secrets.useIfThere(audioPortSecretId, '127.0.0.1');
}

/** Whoever holds the old token gets in no more. */
export async function newPortToken({ secrets }: Pick<Services, 'secrets'>): Promise<string> {
  const value = newToken('runtime');
  await secrets.save({
    id: audioPortSecretId,
    label: 'Tamsel Audio Port token',
    kind: 'token',
    value,
    route: 'tamsel',
    description:
      'Lets apps on this PC send and hear call audio on the Audio Port (ws://127.0.0.1…/calls/audio). Settings › Calls shows it; rotate it there.',
  });
  return value;
}
