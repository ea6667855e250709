import { errorText } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Log } from '../../../machine/log/log.ts';
import { HeldWire } from '../link/held-wire.ts';
import type { LinkWire } from '../link/link-wire.ts';
import type { DirectWays, Tunnel } from '../relay/relay-ways.ts';
import { type DataChannel, FramedChannel } from './framed-channel.ts';
import { type Health, PeerConnection } from './peer-connection.ts';
import { type Refusal, readSignal, sendRefusal, sendSignal, signalVersion } from './signals.ts';
import { UnguardedStack } from './stack-guards.ts';

const maxLive = 8;
const failedMs = 30 * minuteMs;
const answersWithinMs = 10 * minuteMs;
const maxAnswers = 6;
const offerMs = 8 * secondMs;
const answerMs = 10 * secondMs;
const maxReasonChars = 20;
const shakenMs = 5 * secondMs;
const lostCode = 1006;

export interface DirectPathParts {
  clock: Clock;
  log: Log;
  /** "stun:host:port" each; nothing while the person wants no direct paths. */
  stun(): readonly string[] | undefined;
  /** To a PC that is at the meeting server. */
  tunnel(fingerprint: string): Promise<Tunnel> | undefined;
  /** Others would be turned away on the path, after they had learned where this PC is in its own network. */
  isLinked(fingerprint: string): boolean;
}

/** Leads straight through two routers, once both PCs have told each other over a tunnel where to aim. */
export class DirectPath implements DirectWays {
  #live = 0;
  readonly #failedAt = new Map<string, number>();
  readonly #answeredAt = new Map<string, number[]>();

  constructor(private readonly parts: DirectPathParts) {}

  dial(fingerprint: string): Promise<LinkWire> | undefined {
    const { stun, tunnel: openTunnel, clock } = this.parts;
    const servers = stun();
    const failedAt = this.#failedAt.get(fingerprint) ?? -Infinity;
    if (!servers || this.#live >= maxLive || Math.abs(clock.now() - failedAt) < failedMs) return undefined;
    const tunnel = openTunnel(fingerprint);
    if (!tunnel) return undefined;
    const release = this.#take();
    return tunnel.then(
      (opened) => this.#offer(opened, fingerprint, servers, release),
      (error) => {
        release();
        throw error;
      },
    );
  }

  async answer(tunnel: Tunnel, offer: string): Promise<LinkWire> {
    const { stun, clock, log, isLinked } = this.parts;
    const { fingerprint } = tunnel;
    const fields = readSignal(Buffer.from(offer), true) ?? {};
    const servers = isLinked(fingerprint) ? stun() : undefined;
    const now = clock.now();
    const answered = (this.#answeredAt.get(fingerprint) ?? []).filter((at) => Math.abs(now - at) < answersWithinMs);
    let why: Refusal | undefined;
    if (fields.v !== signalVersion) why = 'version';
    else if (!servers) why = 'off';
    else if (this.#live >= maxLive) why = 'full';
    else if (answered.length >= maxAnswers) why = 'later';
    if (why || !servers) {
      sendRefusal(tunnel, why ?? 'off');
      log.info('pc rtc answer', { outcome: why });
      throw noPath(why ?? 'off');
    }
    this.#answeredAt.set(fingerprint, [...answered, now]);
    return this.#answer(tunnel, fields, servers);
  }

  async #offer(tunnel: Tunnel, fingerprint: string, stun: readonly string[], release: () => void): Promise<LinkWire> {
    const { clock } = this.parts;
    const attempt = new PathAttempt(tunnel, offerMs, release);
    let isAnswered = false;
    tunnel.onClose(() => isAnswered || attempt.fail('closed'));
    const begin = async () => {
      const connection = await PeerConnection.create(stun);
      attempt.use(connection);
      attempt.carry(connection.createChannel());
      tunnel.onMessage((frame, isText) => {
        const signal = readSignal(frame, isText);
        if (signal?.op === 'no') attempt.fail(asText(signal.why).slice(0, maxReasonChars) || 'no');
        if (signal?.op !== 'answer' || isAnswered) return;
        isAnswered = true;
        connection.take('answer', signal.sdp).catch((error) => this.#failed(attempt, error));
      });
      const sdp = await connection.describe('offer', (error) => this.#failed(attempt, error));
      sendSignal(tunnel, { op: 'offer', sdp });
    };
    begin().catch((error) => this.#failed(attempt, error));
    try {
      const wire = await this.#outcome('pc rtc', attempt);
      this.#failedAt.delete(fingerprint);
      return wire;
    } catch (error) {
      this.#failedAt.set(fingerprint, clock.now());
      throw error;
    }
  }

  #answer(tunnel: Tunnel, { sdp }: JsonObject, stun: readonly string[]): Promise<LinkWire> {
    const attempt = new PathAttempt(tunnel, answerMs, this.#take());
    let isAnswered = false;
    tunnel.onClose(() => isAnswered || attempt.fail('closed'));
    const begin = async () => {
      const connection = await PeerConnection.create(stun);
      attempt.use(connection);
      connection.onChannel((channel) => attempt.carry(channel));
      await connection.take('offer', sdp);
      const answer = await connection.describe('answer', (error) => this.#failed(attempt, error));
      isAnswered = true;
      if (!attempt.hasOpened) sendSignal(tunnel, { op: 'answer', sdp: answer });
    };
    begin().catch((error) => {
      sendSignal(tunnel, { op: 'no', why: 'failed' });
      this.#failed(attempt, error);
    });
    return this.#outcome('pc rtc answer', attempt);
  }

  /** Holds one of the places for connections; gives its release. */
  #take(): () => void {
    this.#live++;
    return () => {
      this.#live--;
    };
  }

  #failed(attempt: PathAttempt, error: unknown): void {
    const level = error instanceof UnguardedStack ? 'warn' : 'debug';
    this.parts.log[level]('direct path failed', { error: errorText(error) });
    attempt.fail('failed');
  }

  async #outcome(message: string, attempt: PathAttempt): Promise<LinkWire> {
    const { clock, log } = this.parts;
    const start = clock.now();
    try {
      const wire = await attempt.opened;
      log.info(message, { outcome: 'ok', ms: clock.now() - start, ...attempt.route() });
      return wire;
    } catch (error) {
      log.info(message, { outcome: errorText(error), ms: clock.now() - start });
      throw noPath(errorText(error));
    }
  }
}

function noPath(outcome: string): Error {
  return new Error(`no direct path (${outcome})`);
}

/** One try to open a path. It ends in an open wire, or in an outcome that says why not. */
class PathAttempt {
  readonly opened: Promise<LinkWire>;
  #connection?: PeerConnection;
  #wire?: FramedChannel;
  #isOver = false;
  #shaken?: NodeJS.Timeout;
  #resolve!: (wire: LinkWire) => void;
  #reject!: (error: Error) => void;
  readonly #timer: NodeJS.Timeout;

  /** `ended` runs once, when nothing of it is left. */
  constructor(
    private readonly tunnel: Tunnel,
    limitMs: number,
    private readonly ended: () => void,
  ) {
    this.opened = new Promise((resolve, reject) => {
      this.#resolve = resolve;
      this.#reject = reject;
    });
    this.#timer = setTimeout(() => this.fail('timeout'), limitMs).unref();
  }

  get hasOpened(): boolean {
    return this.#wire !== undefined;
  }

  route(): ReturnType<PeerConnection['route']> | undefined {
    return this.#connection?.route();
  }

  /** The connection ends with the attempt, even when that has failed while it was made. */
  use(connection: PeerConnection): void {
    this.#connection = connection;
    if (this.#isOver) void connection.end();
    else connection.onHealth((health) => this.#feel(health));
  }

  carry(channel: DataChannel & { readyState: string; onopen?: (() => void) | null }): void {
    const wire = new FramedChannel(channel);
    // Some dial and speak at once.
    const held = new HeldWire(wire);
    wire.onClose(() => (this.#wire ? this.#end() : this.fail('failed')));
    const open = () => {
      if (this.#isOver) return;
      this.#wire = wire;
      clearTimeout(this.#timer);
      this.tunnel.close();
      this.#resolve(held);
    };
    if (channel.readyState === 'open') open();
    else channel.onopen = open;
  }

  /** After the channel has opened, its wire closes instead. */
  fail(outcome: string): void {
    if (this.#wire) this.#wire.close(lostCode, outcome);
    else if (!this.#isOver) {
      this.#end();
      this.tunnel.close();
      this.#reject(new Error(outcome));
    }
  }

  #feel(health: Health): void {
    clearTimeout(this.#shaken);
    if (health === 'lost') this.fail('failed');
    else if (health === 'shaken') this.#shaken = setTimeout(() => this.fail('failed'), shakenMs).unref();
  }

  #end(): void {
    if (this.#isOver) return;
    this.#isOver = true;
    clearTimeout(this.#timer);
    clearTimeout(this.#shaken);
    void this.#connection?.end();
    this.ended();
  }
}
