import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

/** Names to the owner a PC whose link was closed for all that it sent. One that goes on is named once a day. */
export class ToldFloods {
  readonly #toldAt = new Map<string, number>();

  constructor(private readonly services: Pick<Services, 'clock' | 'log' | 'notifications' | 'numbers' | 'pcs'>) {}

  tell(deviceId: string): void {
    const { clock, log, notifications, numbers, pcs } = this.services;
    log.warn('peer link closed: it sent on while its calls had to wait', { deviceId });
    const [device, now] = [pcs.store.get(deviceId), clock.now()];
    if (!device || Math.abs(now - (this.#toldAt.get(deviceId) ?? -Infinity)) < dayMs) return;
    this.#toldAt.set(deviceId, now);
    const name = pcs.nameOf(deviceId);
    const owner = device.user === undefined ? undefined : numbers.user(device.user)?.name;
    notifications.notify('this PC', {
      kind: 'important',
      title: `${name} sends more than this PC can take in`,
      body: `${owner ? `${name} is ${owner}'s. ` : ''}It went on sending while this PC had no room for more, so the link was closed. It may link again. If this goes on, remove it in Settings › Devices.`,
      route: '#/settings/devices',
      tag: `flood:${deviceId}`,
    });
  }
}
