import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { onListsHop, type PhonePage } from '../../devices/phones/phone-signals.ts';
import type { Services } from '../../services.ts';
import type { SyncLink } from './sync-link.ts';

const graceMs = 750;
/** A call that the page has not taken by then is lost. */
const lostMs = 20 * secondMs;

interface Parts {
  services: Pick<Services, 'devices' | 'pcs' | 'log' | 'clock'>;
  timers: Timers;
  online(deviceId: string, refresh: boolean): void;
  linkOf(deviceId: string): SyncLink | undefined;
}

interface Retrying {
  tries: number;
  /** While the phone's page sleeps. */
  sleeps: number;
  timer?: unknown;
  grace?: unknown;
  page?: PhonePage;
  /** How far the first call of the link came on the phone. */
  lists?: { at: number; isTaken: boolean; postedInto?: number };
}

/** Brings links up again, and waits for a phone whose page sleeps. */
export class LinkRetry {
  readonly #devices = new Map<string, Retrying>();

  constructor(private readonly parts: Parts) {}

  /** A link is coming up. */
  started(deviceId: string): void {
    this.#clear(this.#of(deviceId));
  }

  /** Follows how far the first call of a link comes on a phone, where no page may be there to answer. */
  async whileAsking<Answer>(link: SyncLink, ask: () => Promise<Answer>): Promise<Answer> {
    const device = this.#of(link.peer.id);
    const lists: Retrying['lists'] = { at: this.parts.services.clock.now(), isTaken: false };
    device.lists = lists;
    const stop = onListsHop(link.ended.signal, (phase, { gen }) => {
      if (phase === 'page') lists.isTaken = true;
      else lists.postedInto = gen;
    });
    try {
      return await ask();
    } finally {
      stop();
      if (device.lists === lists) device.lists = undefined;
    }
  }

  /** At once with a `delay` of 0. */
  later(
    deviceId: string,
    { refresh = true, delay, error }: { refresh?: boolean; delay?: number; error?: unknown },
  ): void {
    const { timers, services } = this.parts;
    const device = this.#of(deviceId);
    if (device.timer !== undefined && delay !== 0) return;
    timers.clear(device.timer);
    const isAsleep = delay === undefined && this.#isAsleep(deviceId, error);
    if (isAsleep) device.sleeps++;
    else if (delay === undefined) device.tries++;
    const wait =
      delay ??
      (isAsleep ? backoffDelay(device.sleeps, backoffTable.asleep) : backoffDelay(device.tries, backoffTable.link));
    if (isAsleep && device.sleeps === 1)
      services.log.info('sync waits for the phone’s page', { deviceId, delay: wait });
    device.timer = timers.set(() => {
      device.timer = undefined;
      if (this.parts.linkOf(deviceId)) return;
      if (services.devices.isOnline(deviceId)) this.parts.online(deviceId, refresh);
      else services.log.debug('sync try again waits for the device’s link', { deviceId, tries: device.tries });
    }, wait);
  }

  /** The phone's page was loaded, came to the front or went to sleep. */
  page(deviceId: string, page: PhonePage): void {
    const { clock } = this.parts.services;
    const device = this.#of(deviceId);
    device.page = page;
    if (!page.ready) return;
    const link = this.parts.linkOf(deviceId);
    const { lists } = device;
    if (!link) {
      if (device.timer !== undefined) this.#resume(deviceId);
    } else if (lists) {
      const isLost = clock.now() - lists.at >= lostMs;
      const isOfOldPage = !lists.isTaken && lists.postedInto !== undefined && lists.postedInto < page.gen;
      if (isLost || isOfOldPage) this.#resume(deviceId);
      else if (!lists.isTaken) this.#afterGrace(deviceId, device, link);
    }
  }

  reset(deviceId: string): void {
    Object.assign(this.#of(deviceId), { tries: 0, sleeps: 0 });
  }

  offline(deviceId: string): void {
    const device = this.#devices.get(deviceId);
    if (!device) return;
    this.#clear(device);
    Object.assign(device, { page: undefined, lists: undefined, sleeps: 0 });
  }

  stop(): void {
    for (const device of this.#devices.values()) this.#clear(device);
    this.#devices.clear();
  }

  #afterGrace(deviceId: string, device: Retrying, link: SyncLink): void {
    const { timers, linkOf } = this.parts;
    const { lists } = device;
    timers.clear(device.grace);
    device.grace = timers.set(() => {
      if (linkOf(deviceId) === link && device.lists === lists && !lists?.isTaken) this.#resume(deviceId);
    }, graceMs);
  }

  #resume(deviceId: string): void {
    this.reset(deviceId);
    this.parts.online(deviceId, true);
  }

  #isAsleep(deviceId: string, error: unknown): boolean {
    const page = this.#of(deviceId).page;
    const isLate = error instanceof OstrelError && error.code === 'timeout';
    return isLate && this.#isPhone(deviceId) && page !== undefined && !(page.ready && page.front);
  }

  #isPhone(deviceId: string): boolean {
    return this.parts.services.pcs.store.get(deviceId)?.kind === 'phone';
  }

  #clear(device: Retrying): void {
    this.parts.timers.clear(device.timer);
    this.parts.timers.clear(device.grace);
    device.timer = undefined;
    device.grace = undefined;
  }

  #of(deviceId: string): Retrying {
    const device = this.#devices.get(deviceId) ?? { tries: 0, sleeps: 0 };
    this.#devices.set(deviceId, device);
    return device;
  }
}
