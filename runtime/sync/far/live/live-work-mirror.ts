import { OstrelError } from '../../../../common/errors.ts';
import type { Device } from '../../../../common/records/device.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { LiveWorkReceiver } from './live-work-receiver.ts';
import { LiveWorkSender } from './live-work-sender.ts';
import { stopForPc } from './stop-across-pcs.ts';

/** Every PC of the person shows the work of them all, and can stop it. */
export class LiveWorkMirror {
  readonly #sender: LiveWorkSender;
  readonly #receiver: LiveWorkReceiver;
  readonly #online = new Set<string>();
  readonly #stopFollowing: () => void;

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
  ) {
    const { devices, bus } = services;
    this.#sender = new LiveWorkSender(services, timers);
    this.#receiver = new LiveWorkReceiver(services, timers);
    devices.register('sync.live', (message, pc) => {
      this.#refuseOthers(pc, "Live work comes only from the CEO's own PCs.");
      this.#sender.markFresh(pc);
      return this.#receiver.receive(message, pc);
    });
    devices.register('sync.live.cancel', (params, pc) => {
      this.#refuseOthers(pc, "A Stop comes only from the CEO's own PCs.");
      return stopForPc(services, params);
    });
    this.#stopFollowing = bus.on('device.upserted', (device) => this.#follow(device));
    this.#attach();
  }

  stop(): void {
    this.#stopFollowing();
    this.#online.clear();
    this.#sender.detach();
    this.#receiver.forgetAll();
  }

  #refuseOthers(pc: string, text: string): void {
    if (!this.services.pcs.isOwn(pc)) throw new OstrelError('forbidden', text);
  }

  #attach(): void {
    if (this.services.pcs.own().length > 0) this.#sender.attach();
    else this.#sender.detach();
  }

  #follow({ id, kind, self }: Pick<Device, 'id' | 'kind' | 'self'>): void {
    if (kind !== 'pc' || self) return;
    this.#attach();
    // It may have been made a member's PC, too.
    const isOnline = this.services.pcs.isOwn(id) && this.services.devices.isOnline(id);
    if (isOnline === this.#online.has(id)) return;
    if (isOnline) {
      this.#online.add(id);
      this.#sender.linkUp(id);
    } else {
      this.#online.delete(id);
      this.#sender.linkDown(id);
      this.#receiver.forget(id);
    }
  }
}
