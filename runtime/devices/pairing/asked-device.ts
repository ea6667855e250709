import { setTimeout as sleep } from 'node:timers/promises';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import type { Log } from '../../../machine/log/log.ts';
import { cleanDeviceName, type DeviceInfo, readDeviceInfo } from '../mesh/device-info.ts';
import { answerOf, askMs, type Exchange, type Post } from './ask-target.ts';
import { mac, macOk, openGrant } from './pairing-crypto.ts';

const waitMs = 70 * secondMs;
const cancelMs = 3 * secondMs;
const quickMs = secondMs;
const quickPauseMs = 3 * secondMs;

/** The company's device that has this one's request, for as long as the request is open. */
export class AskedDevice {
  readonly #abort = new AbortController();

  constructor(
    readonly exchange: Exchange,
    private readonly parts: { clock: Clock; log: Log; post: Post },
  ) {}

  get isLeft(): boolean {
    return this.#abort.signal.aborted;
  }

  leave(): void {
    this.#abort.abort();
  }

  async proposeName(name: string): Promise<void> {
    const { session, address, key } = this.exchange;
    const message = { kind: 'remoteName', session, name, mac: mac(key, 'remote-name', [session, name]) };
    answerOf(await this.parts.post(address, message, { timeoutMs: askMs }));
  }

  tellCancelled(): void {
    void this.#send('remoteCancel', 'remote-cancel', { timeoutMs: cancelMs }).catch((error) =>
      this.parts.log.debug('cancelled request not told', { error: errorText(error) }),
    );
  }

  /** What the person there has answered. Nothing once this side has left. */
  async answer(deadline: number): Promise<JsonObject | undefined> {
    const { clock, log } = this.parts;
    const { signal } = this.#abort;
    let failures = 0;
    while (!this.isLeft) {
      const startedAt = clock.now();
      try {
        const answer = await this.#send('remote3', 'remote-wait', { timeoutMs: waitMs, signal });
        failures = 0;
        if (answer.status !== 'pending') return this.isLeft ? undefined : answer;
        if (Math.abs(clock.now() - startedAt) < quickMs) await sleep(quickPauseMs, undefined, { signal, ref: false });
      } catch (error) {
        if (this.isLeft) return undefined;
        log.info('pairing wait failed', { address: this.exchange.address, error: errorText(error) });
        const left = deadline - clock.now();
        if (left <= 0) throwUnavailable('The other device is not reachable any more.');
        await sleep(Math.min(left, backoffDelay(++failures, backoffTable.link)), undefined, { ref: false });
      }
    }
    return undefined;
  }

  /** What the company sealed for this device, and from whom it comes. */
  open(answer: JsonObject): { grant: unknown; from: DeviceInfo } {
    const { key, t, info } = this.exchange;
    const told = readDeviceInfo(answer.device);
    const isSame = told?.id === info.id && told.pub === info.pub;
    if (!isSame || !macOk(mac(key, 'remote-accept', [answer.device, toBase64Url(t)]), answer.mac))
      throw new OstrelError('forbidden', 'The other device could not prove its identity.');
    const grant = openGrant(key, t, answer.grant);
    if (grant === undefined) {
      const text = "The answer did not open with this request's key – update Tamsel on both devices.";
      throw new OstrelError('forbidden', text);
    }
    return { grant, from: { ...info, name: cleanDeviceName(told.name) || 'Device' } };
  }

  async #send(kind: string, label: string, options: { timeoutMs: number; signal?: AbortSignal }): Promise<JsonObject> {
    const { address, session, key } = this.exchange;
    const message = { kind, session, mac: mac(key, label, [session]) };
    return answerOf(await this.parts.post(address, message, options));
  }
}
