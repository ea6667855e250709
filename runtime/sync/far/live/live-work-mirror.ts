import { OstrelError } from '../../../../common/errors.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { LiveWorkReceiver } from './live-work-receiver.ts';
import { LiveWorkSender } from './live-work-sender.ts';
import { stopForPc } from './stop-across-pcs.ts';

/** Every PC of the person shows the work of them all, and can stop it. */
export class LiveWorkMirror {
  readonly #sender: LiveWorkSender;
  readonly #receiver: LiveWorkReceiver;

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
  ) {
    const { devices } = services;
    this.#sender = new LiveWorkSender(services, timers);
    this.#receiver = new LiveWorkReceiver(services, timers);
    devices.register('sync.live', (message, pc) => {
      this.#refuseOthers(pc, "Live work comes only from the CEO's own PCs.");
      this.#sender.markFresh(pc);
      return this.#receiver.receive(message, pc);
    });
    devices.register('sync.live.cancel', (params, pc) => {
      this.#refuseOthers(pc, "A Stop comes only from the CEO's own PCs.");
      return stopForPc(services, params, pc);
    });
  }

  linkUp(deviceId: string): void {
    if (this.services.pcs.isOwn(deviceId)) this.#sender.linkUp(deviceId);
  }

  linkDown(deviceId: string): void {
    this.#sender.linkDown(deviceId);
    this.#receiver.forget(deviceId);
  }

  stop(): void {
    this.#sender.stop();
    this.#receiver.forgetAll();
  }

  #refuseOthers(pc: string, text: string): void {
    if (!this.services.pcs.isOwn(pc)) throw new OstrelError('forbidden', text);
  }
}
