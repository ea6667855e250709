import { isDeepStrictEqual } from 'node:util';
import { clamp } from '../../../common/clamp.ts';
import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import type { PhoneStep } from '../../../common/devices/phone-use.ts';
import { errorData } from '../../../common/error-data.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import type { PeerCallOptions } from '../link/peer-rpc.ts';
import type { PhoneCalls } from '../mesh/mesh-hooks.ts';
import { PhoneConnection, phoneAway } from './phone-connection.ts';
import type { PhonePath } from './phone-traffic.ts';

/** Makes the phone a client of this runtime's methods and events. */
export type AttachPhone = (phone: PhoneConnection, scope: CallerScope) => void;

interface HubParts {
  services: Pick<Services, 'bus' | 'log' | 'clock'>;
  attach: AttachPhone;
  scopeOf(deviceId: string): CallerScope | undefined;
  onChange(deviceId: string, online: boolean): void;
  timers?: Timers;
}

const beatMs = 15 * secondMs;
const beatSlackMs = 50;
const [shortestStepMs, longestStepMs] = [2 * minuteMs, 200 * secondMs];

/** The phones that are linked now. Each is a client of the runtime's methods, and takes calls itself. */
export class PhoneHub implements PhoneCalls {
  readonly #phones = new Map<string, { connection: PhoneConnection; scope: CallerScope }>();
  readonly #timers: Timers;
  readonly #stopSteps: () => void;
  #beat: unknown;

  constructor(private readonly parts: HubParts) {
    this.#timers = parts.timers ?? unrefTimers;
    this.#stopSteps = parts.services.bus.on('phoneUse.request', (step) => void this.#passOn(step));
  }

  mayLink(deviceId: string): boolean {
    return this.parts.scopeOf(deviceId) !== undefined;
  }

  /** Whether a phone that is linked still has the rights with which it came. */
  isCurrent(deviceId: string): boolean {
    const linked = this.#phones.get(deviceId);
    return !linked || isDeepStrictEqual(this.parts.scopeOf(deviceId), linked.scope);
  }

  isOnline(deviceId: string): boolean {
    return this.#phones.get(deviceId)?.connection.live ?? false;
  }

  add(channel: LinkChannel, deviceId: string, path: PhonePath): void {
    const scope = this.parts.scopeOf(deviceId);
    const known = this.#phones.get(deviceId)?.connection;
    if (!scope) channel.close();
    else if (known?.live && this.isCurrent(deviceId)) known.add(channel, path);
    else {
      known?.close();
      this.#connect(channel, deviceId, path, scope);
    }
  }

  async call(deviceId: string, method: string, params: unknown, options?: PeerCallOptions): Promise<PeerAnswer> {
    const phone = this.#phones.get(deviceId)?.connection;
    if (!phone?.live) throw phoneAway();
    return phone.call(method, params, options);
  }

  close(): void {
    this.#stopSteps();
    for (const { connection } of [...this.#phones.values()]) connection.close();
    this.#timers.clear(this.#beat);
  }

  #connect(channel: LinkChannel, deviceId: string, path: PhonePath, scope: CallerScope): void {
    const { bus, clock } = this.parts.services;
    const onEnded = (ended: PhoneConnection) => this.#ended(ended);
    const connection = new PhoneConnection(deviceId, { bus, clock, timers: this.#timers, onEnded });
    this.#phones.set(deviceId, { connection, scope });
    connection.add(channel, path);
    if (!connection.live) return;
    this.parts.attach(connection, scope);
    this.#beat ??= this.#timers.set(() => this.#sendBeats(), beatMs);
    this.#changed(deviceId, true);
  }

  #ended(connection: PhoneConnection): void {
    const { deviceId } = connection;
    if (this.#phones.get(deviceId)?.connection !== connection) return;
    this.#phones.delete(deviceId);
    this.#changed(deviceId, false);
  }

  #changed(deviceId: string, online: boolean): void {
    guarded(this.parts.services.log, 'phone link hook failed', () => this.parts.onChange(deviceId, online));
  }

  /** Whatever carries a link may close one on which nothing moves. */
  #sendBeats(): void {
    const now = this.parts.services.clock.now();
    for (const { connection } of this.#phones.values())
      if (Math.abs(now - connection.lastSent) >= beatMs - beatSlackMs) connection.send({ t: 'beat' });
    this.#beat = this.#phones.size > 0 ? this.#timers.set(() => this.#sendBeats(), beatMs) : undefined;
  }

  /** Whoever asks for a step on a phone that is away has a deadline of its own. */
  async #passOn({ deviceId, deadlineMs = 0, ...step }: PhoneStep): Promise<void> {
    if (!this.isOnline(deviceId)) return;
    const { bus } = this.parts.services;
    const { id } = step;
    try {
      const timeoutMs = clamp(Number.isFinite(deadlineMs) ? deadlineMs : 0, shortestStepMs, longestStepMs);
      const result = await this.call(deviceId, 'phoneUse.request', step, { timeoutMs });
      bus.emit('phoneUse.reply', { deviceId, id, result });
    } catch (error) {
      const { code, message } = errorData(error);
      const isOff = error instanceof Error && error.cause === 'off';
      bus.emit('phoneUse.reply', { deviceId, id, error: { code: isOff ? 'off' : code, message } });
    }
  }
}
