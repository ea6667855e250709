import { randomBytes } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { readPairCode } from '../../../common/devices/pair-code.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { OutgoingRequest, OutgoingStatus } from '../../../common/records/pairing.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Log } from '../../../machine/log/log.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../storage/devices/encodings.ts';
import type { DeviceIdentity } from '../device-identity.ts';
import { cleanDeviceName, type DeviceInfo, readDeviceInfo } from '../mesh/device-info.ts';
import { answerOf, askMs, askTarget, type Exchange, type FoundDevice, type Post, reveal } from './ask-target.ts';
import { mac, macOk, openGrant } from './pairing-crypto.ts';

const requestMs = 5 * minuteMs;
const graceMs = minuteMs;
const confirmMs = 50 * secondMs;
const waitMs = 70 * secondMs;
const cancelMs = 3 * secondMs;
const quickMs = secondMs;
const quickPauseMs = 3 * secondMs;
const maxNameChars = 80;
const maxReasonChars = 200;

export interface JoinerParts {
  clock: Clock;
  log: Log;
  identity: Pick<DeviceIdentity, 'sign'>;
  self(): object;
  /** Why this device joins nobody now. */
  refusal(): string | undefined;
  /** Keeps this PC reachable; gives the release. */
  holdListener(): Promise<() => void>;
  post: Post;
  find(code: string): Promise<FoundDevice[]>;
  joined(answer: unknown, from: DeviceInfo, proposedName?: string): Promise<void>;
  changed(): void;
}

interface Current {
  view: OutgoingRequest;
  exchange: Exchange;
  abort: AbortController;
  release(): void;
  confirmTimer?: NodeJS.Timeout;
}

/** The side that asks: this device's one request to join a company. */
export class PairingJoiner {
  #current?: Current;
  #last?: OutgoingRequest;
  #isStarting = false;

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
      const code = codeIn(typed);
      const reason = refusal();
      if (reason) throw new OstrelError('conflict', reason);
      const found = await find(code);
      this.cancel();
      const release = await holdListener();
      try {
        const exchange = await this.#askInOrder(found, code);
        const view = this.#viewOf(exchange, code, cleanDeviceName(name, maxNameChars));
        const current: Current = { view, exchange, abort: new AbortController(), release };
        if (!agent) return await this.#begin(current);
        view.status = 'confirm';
        view.expiresAt = this.parts.clock.now() + confirmMs;
        current.confirmTimer = setTimeout(() => {
          if (this.#current !== current || view.status !== 'confirm') return;
          this.#tellCancelled(current);
          this.#end(current, 'expired', 'Nobody said yes in time.');
        }, confirmMs).unref();
        this.#current = current;
        this.parts.changed();
        return view;
      } catch (error) {
        release();
        throw error;
      }
    });
  }

  async confirm(): Promise<OutgoingRequest> {
    return this.#starting(async () => {
      const current = this.#current;
      if (current?.view.status !== 'confirm')
        throw new OstrelError('not_found', 'No request of this device waits for your yes.');
      clearTimeout(current.confirmTimer);
      try {
        return await this.#begin(current);
      } catch (error) {
        this.#tellCancelled(current);
        const known = error instanceof OstrelError;
        this.#end(current, 'failed', known ? error.message : 'The other device is not reachable.');
        throw error;
      }
    });
  }

  cancel(): void {
    const current = this.#current;
    const hadOne = current ?? this.#last;
    if (current) {
      this.#tellCancelled(current);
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
    await this.#sendName(current);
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

  async #askInOrder(found: readonly FoundDevice[], code: string): Promise<Exchange> {
    const { self, log } = this.parts;
    let refusal: unknown;
    for (const device of found) {
      try {
        return await askTarget(device, code, self(), this.parts);
      } catch (error) {
        const goesOn = ['unavailable', 'not_found', 'forbidden', 'bad_request'];
        if (!(error instanceof OstrelError) || !goesOn.includes(error.code)) throw error;
        refusal ??= error;
        log.info('pairing request: next device found', { deviceId: device.deviceId, error: errorText(error) });
      }
    }
    throw refusal;
  }

  #viewOf({ meaning, info, company, person }: Exchange, typed: string, myName: string): OutgoingRequest {
    return dropUndefined({
      ...{ id: `ro_${randomBytes(8).toString('hex')}`, typed, kind: meaning.kind, deviceId: info.id, code: '' },
      company: cleanDeviceName(company, maxNameChars) || undefined,
      person: (meaning.kind === 'personal' && cleanDeviceName(person, maxNameChars)) || undefined,
      myName: (meaning.kind === 'company' && myName) || undefined,
      name: cleanDeviceName(info.name) || 'Device',
      fingerprint: sha256Hex(fromBase64Url(info.pub)),
      status: 'waiting' as const,
      expiresAt: this.parts.clock.now() + requestMs,
    });
  }

  async #begin(current: Current): Promise<OutgoingRequest> {
    const { identity, post, clock, log, changed } = this.parts;
    const { view, exchange, abort } = current;
    view.code = await reveal(exchange, (data) => identity.sign(data), post);
    if (abort.signal.aborted) throw new OstrelError('not_found', 'This request was cancelled.');
    view.status = 'waiting';
    view.expiresAt = clock.now() + requestMs;
    log.info('pairing request sent', { id: view.id, kind: view.kind });
    this.#current = current;
    changed();
    if (view.myName)
      await this.#sendName(current).catch((error) => log.info('proposed name not sent', { error: errorText(error) }));
    void this.#wait(current);
    return view;
  }

  async #wait(current: Current): Promise<void> {
    const { clock, log } = this.parts;
    const { view, exchange, abort } = current;
    const deadline = view.expiresAt + graceMs;
    let failures = 0;
    while (this.#current === current && view.status === 'waiting') {
      const startedAt = clock.now();
      try {
        const answer = await this.#send(current, 'remote3', 'remote-wait', waitMs);
        failures = 0;
        if (answer.status === 'accepted') return await this.#accepted(current, answer);
        if (answer.status === 'declined') return this.#end(current, 'declined', reasonIn(answer));
        if (answer.status !== 'pending') return this.#end(current, 'expired', 'Nobody accepted it in time.');
        if (clock.now() - startedAt < quickMs)
          await sleep(quickPauseMs, undefined, { signal: abort.signal, ref: false });
      } catch (error) {
        if (abort.signal.aborted || this.#current !== current) return;
        log.info('pairing wait failed', { address: exchange.address, error: errorText(error) });
        const left = deadline - clock.now();
        if (left <= 0) {
          this.#tellCancelled(current);
          this.#end(current, 'failed', 'The other device is not reachable any more.');
          return;
        }
        await sleep(Math.min(left, backoffDelay(++failures, backoffTable.link)), undefined, { ref: false });
      }
    }
  }

  async #accepted(current: Current, answer: JsonObject): Promise<void> {
    const { log, joined } = this.parts;
    const { exchange, view } = current;
    const { key, t, info } = exchange;
    const told = readDeviceInfo(answer.device);
    const isSame = told?.id === info.id && told.pub === info.pub;
    if (!isSame || !macOk(mac(key, 'remote-accept', [answer.device, toBase64Url(t)]), answer.mac))
      return this.#end(current, 'failed', 'The other device could not prove its identity.');
    const grant = openGrant(key, t, answer.grant);
    if (grant === undefined) {
      const text = "The answer did not open with this request's key – update Tamsel on both devices.";
      return this.#end(current, 'failed', text);
    }
    if (this.#current !== current) return;
    try {
      await joined(grant, { ...info, name: cleanDeviceName(told.name) || 'Device' }, view.myName);
      this.#end(current, 'accepted');
    } catch (error) {
      log.warn("the company's answer was not taken", { error: errorText(error) });
      const known = error instanceof OstrelError;
      this.#end(current, 'failed', known ? error.message : "This device could not take the company's answer.");
    }
  }

  async #sendName(current: Current): Promise<void> {
    const { exchange, view } = current;
    const name = view.myName ?? '';
    const proof = mac(exchange.key, 'remote-name', [exchange.session, name]);
    const message = { kind: 'remoteName', session: exchange.session, name, mac: proof };
    answerOf(await this.parts.post(exchange.address, message, { timeoutMs: askMs }));
  }

  async #send({ exchange, abort }: Current, kind: string, label: string, timeoutMs: number): Promise<JsonObject> {
    const { address, session, key } = exchange;
    const message = { kind, session, mac: mac(key, label, [session]) };
    return answerOf(await this.parts.post(address, message, { timeoutMs, signal: abort.signal }));
  }

  #tellCancelled(current: Current): void {
    const { log } = this.parts;
    const own = { ...current, abort: new AbortController() };
    void this.#send(own, 'remoteCancel', 'remote-cancel', cancelMs).catch((error) =>
      log.debug('cancelled request not told', { error: errorText(error) }),
    );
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
    current.abort.abort();
    current.release();
    this.parts.changed();
  }
}

function codeIn(typed: string): string {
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
