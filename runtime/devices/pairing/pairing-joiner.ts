import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { dropUndefined } from '../../../common/columns.ts';
import { readPairCode, type TypedCode } from '../../../common/devices/pair-code.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { OutgoingRequest, OutgoingStatus } from '../../../common/records/pairing.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import type { Log } from '../../../machine/log/log.ts';
import { cleanDeviceName, type DeviceInfo } from '../mesh/device-info.ts';
import { askTarget, type Exchange, type FoundDevice, type Post, reveal } from './ask-target.ts';
import { AskedDevice } from './asked-device.ts';
import type { JoinOffer } from './company-joining.ts';

const requestMs = 5 * minuteMs;
const graceMs = minuteMs;
const confirmMs = 50 * secondMs;
const longestWaitMs = minuteMs;
const maxNameChars = 80;
const maxReasonChars = 200;
const notTaken = "This device could not take the company's answer.";

/** As whom this device asks. */
export interface Asker {
  self: object;
  sign(data: Uint8Array): Uint8Array;
}

interface JoinerParts {
  clock: Clock;
  log: Log;
  asker(): Promise<Asker>;
  /** Why this device joins nobody now. */
  refusal(): string | undefined;
  /** Keeps this PC reachable; gives the release. */
  holdListener(): Promise<() => void>;
  post: Post;
  find(code: string, isRefused: (device: FoundDevice) => boolean): Promise<FoundDevice[]>;
  /** Throws where this device may not join the company that was found. */
  check(exchange: Exchange): void;
  /** Reads the company's answer, and takes nothing from it yet. */
  offered(answer: unknown, from: DeviceInfo, proposedName?: string): JoinOffer;
  changed(): void;
}

interface Current {
  view: OutgoingRequest;
  asked: AskedDevice;
  asker: Asker;
  release(): void;
  confirmTimer?: NodeJS.Timeout;
  /** The company's answer, which waits for the yes of the person here. */
  offer?: JoinOffer;
}

/** The side that asks: this device's one request to join a company. */
export class PairingJoiner {
  #current?: Current;
  #last?: OutgoingRequest;
  #isStarting = false;
  /** Keys of the devices that were asked in vain, and of the companies that the person here said no to. */
  readonly #refused = new Set<string>();

  constructor(private readonly parts: JoinerParts) {}

  outgoing(): OutgoingRequest | undefined {
    return this.#current?.view ?? this.#last;
  }

  /** For an `agent` nothing is shown over there before the person here says yes. */
  async connect(
    typed: string,
    { name, agent = false }: { name?: string; agent?: boolean } = {},
  ): Promise<OutgoingRequest> {
    return this.#starting(async () => {
      const { refusal, find, holdListener } = this.parts;
      const given = codeIn(typed);
      const { code } = given;
      const reason = refusal();
      if (reason) throw new OstrelError('conflict', reason);
      // Who only says it is the company would be the first to answer again. A member's PC can prove it is of the company.
      const refusals = ({ proof, pub }: FoundDevice) =>
        [proof.company, pub].filter((key) => this.#refused.has(key)).length;
      const answered = await find(code, (device) => refusals(device) > 0);
      const found = answered.toSorted((a, b) => refusals(a) - refusals(b));
      this.cancel();
      const release = await holdListener();
      try {
        const asker = await this.parts.asker();
        const exchange = await this.#askInOrder(found, given, asker);
        // Who enters the code again saw it nowhere else: another device may have to answer.
        this.#refused.add(exchange.info.pub);
        this.parts.check(exchange);
        const view = this.#viewOf(exchange, code, cleanDeviceName(name, maxNameChars));
        const current: Current = { view, asked: new AskedDevice(exchange, this.parts), asker, release };
        if (!agent) return await this.#begin(current);
        this.#current = current;
        this.#awaitYes(current, 'confirm', confirmMs);
        return view;
      } catch (error) {
        release();
        throw error;
      }
    });
  }

  /** The person's yes: to a request that an agent has started, or to the company that took this device in. */
  async confirm(): Promise<OutgoingRequest> {
    return this.#starting(async () => {
      const current = this.#current;
      const { status } = current?.view ?? {};
      if (!current || (status !== 'confirm' && status !== 'compare'))
        throw new OstrelError('not_found', 'No request of this device waits for your yes.');
      clearTimeout(current.confirmTimer);
      if (current.offer) {
        current.view.status = 'joining';
        this.parts.changed();
        // Not waited for: as the ids of records move, every page loses its link, and with it the answer.
        void this.#take(current, current.offer);
        return current.view;
      }
      try {
        return await this.#begin(current);
      } catch (error) {
        this.#fail(current, error, 'The other device is not reachable.');
        throw error;
      }
    });
  }

  /** Also the person's no. */
  cancel(): void {
    const current = this.#current;
    if (current?.view.status === 'joining')
      throw new OstrelError('conflict', 'This device is joining the company already.');
    const hadOne = current ?? this.#last;
    if (current?.view.status === 'compare') {
      this.#refused.add(current.asked.exchange.companyKey);
    }
    if (current) {
      current.asked.tellCancelled();
      this.#end(current, 'cancelled');
    }
    this.#last = undefined;
    if (hadOne) this.parts.changed();
  }

  async rename(name: string): Promise<void> {
    const current = this.#current;
    if (current?.view.status !== 'waiting' || current.view.kind !== 'company')
      throw new OstrelError('not_found', 'No request of this device waits to join a company.');
    current.view.myName = cleanDeviceName(name, maxNameChars) || undefined;
    this.parts.changed();
    await current.asked.proposeName(current.view.myName ?? '');
  }

  async #starting<T>(start: () => Promise<T>): Promise<T> {
    if (this.#isStarting) throw new OstrelError('conflict', 'A request is starting already. Try again in a moment.');
    this.#isStarting = true;
    try {
      return await start();
    } finally {
      this.#isStarting = false;
    }
  }

  async #askInOrder(
    found: readonly FoundDevice[],
    code: TypedCode,
    asker: Asker,
    hasWaited = false,
  ): Promise<Exchange> {
    const { log } = this.parts;
    let refusal: unknown;
    let waitMs = Number.POSITIVE_INFINITY;
    for (const device of found) {
      try {
        return await askTarget(device, code, asker.self, this.parts);
      } catch (error) {
        const goesOn = ['unavailable', 'not_found', 'forbidden', 'bad_request', 'rate_limited'];
        if (!(error instanceof OstrelError) || !goesOn.includes(error.code)) throw error;
        refusal ??= error;
        waitMs = Math.min(waitMs, error.retryAfterMs ?? waitMs);
        log.info('pairing request: next device found', { deviceId: device.deviceId, error: errorText(error) });
      }
    }
    // It is kept by one PC alone, and not for long.
    if (code.place) return this.#askInOrder(found, { code: code.code }, asker);
    if (hasWaited || waitMs > longestWaitMs) throw refusal;
    await sleep(waitMs, undefined, { ref: false });
    return this.#askInOrder(found, code, asker, true);
  }

  #viewOf({ meaning, info, company, person, owner }: Exchange, typed: string, myName: string): OutgoingRequest {
    return dropUndefined({
      id: `ro_${randomBytes(8).toString('hex')}`,
      typed,
      kind: meaning.kind,
      deviceId: info.id,
      code: '',
      company: cleanDeviceName(company, maxNameChars) || undefined,
      person: (meaning.kind === 'personal' && cleanDeviceName(person, maxNameChars)) || undefined,
      myName: (meaning.kind === 'company' && myName) || undefined,
      name: cleanDeviceName(info.name) || 'Device',
      owner: cleanDeviceName(owner, maxNameChars) || undefined,
      fingerprint: sha256Hex(fromBase64Url(info.pub)),
      status: 'waiting' as const,
      expiresAt: this.parts.clock.now() + requestMs,
    });
  }

  async #begin(current: Current): Promise<OutgoingRequest> {
    const { post, clock, log, changed } = this.parts;
    const { view, asked, asker } = current;
    view.code = await reveal(asked.exchange, (data) => asker.sign(data), post);
    if (asked.isLeft) throw new OstrelError('not_found', 'This request was cancelled.');
    view.status = 'waiting';
    view.expiresAt = clock.now() + requestMs;
    log.info('pairing request sent', { id: view.id, kind: view.kind });
    this.#current = current;
    changed();
    if (view.myName)
      await asked
        .proposeName(view.myName)
        .catch((error) => log.info('proposed name not sent', { error: errorText(error) }));
    void this.#wait(current);
    return view;
  }

  async #wait(current: Current): Promise<void> {
    const { view, asked } = current;
    try {
      const answer = await asked.answer(view.expiresAt + graceMs);
      if (answer?.status === 'accepted') this.#accepted(current, answer);
      else if (answer?.status === 'declined') this.#end(current, 'declined', reasonIn(answer));
      else if (answer) this.#end(current, 'expired', 'Nobody accepted it in time.');
    } catch (error) {
      this.#fail(current, error, notTaken);
    }
  }

  #accepted(current: Current, answer: JsonObject): void {
    const { view, asked } = current;
    const { grant, from } = asked.open(answer);
    const offer = this.parts.offered(grant, from, view.myName);
    current.offer = offer;
    view.company = cleanDeviceName(offer.company, maxNameChars) || undefined;
    view.person = cleanDeviceName(offer.person, maxNameChars) || undefined;
    view.owner = cleanDeviceName(offer.owner, maxNameChars) || undefined;
    view.acceptedAt = cleanDeviceName(offer.acceptedAt) || undefined;
    view.joinsAs = offer.joinsAs;
    view.leader = cleanDeviceName(offer.leader, maxNameChars) || undefined;
    this.#awaitYes(current, 'compare', requestMs);
  }

  /** Whoever answers a search first may call itself the company: only the person can tell, by the other screen. */
  #awaitYes(current: Current, status: 'confirm' | 'compare', ms: number): void {
    const { view } = current;
    view.status = status;
    view.expiresAt = this.parts.clock.now() + ms;
    current.confirmTimer = setTimeout(() => {
      if (this.#current !== current || view.status !== status) return;
      current.asked.tellCancelled();
      this.#end(current, 'expired', 'Nobody said yes in time.');
    }, ms).unref();
    this.parts.changed();
  }

  async #take(current: Current, offer: JoinOffer): Promise<void> {
    try {
      this.#end(current, 'accepted', await offer.take());
    } catch (error) {
      this.#fail(current, error, notTaken);
    }
  }

  #fail(current: Current, error: unknown, otherwise: string): void {
    const known = error instanceof OstrelError;
    this.parts.log[known ? 'info' : 'warn']('joining a company failed', { error: errorText(error) });
    current.asked.tellCancelled();
    this.#end(current, 'failed', known ? error.message : otherwise);
  }

  #end(current: Current, status: OutgoingStatus, reason?: string): void {
    if (this.#current === current) {
      this.#current = undefined;
      this.#last = status === 'cancelled' ? undefined : current.view;
      this.parts.log.info('pairing request ended', { id: current.view.id, status });
    }
    current.view.status = status;
    current.view.reason = reason;
    clearTimeout(current.confirmTimer);
    current.asked.leave();
    current.release();
    this.parts.changed();
  }
}

function codeIn(typed: string): TypedCode {
  try {
    return readPairCode(typed);
  } catch (error) {
    return throwBadRequest(errorText(error));
  }
}

function reasonIn({ reason }: JsonObject): string {
  const text = asText(reason)
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\s]+/gu, ' ')
    .trim()
    .slice(0, maxReasonChars);
  return text || 'The other device declined.';
}
