import { OstrelError } from '../../../../common/errors.ts';
import { type Timers, unrefTimers } from '../../../../common/time/timers.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { LiveWorkReceiver } from './live-work-receiver.ts';
import { LiveWorkSender } from './live-work-sender.ts';
import { stopForPc } from './stop-across-pcs.ts';
import { WorkForMembers } from './work-for-members.ts';

/** Every PC of the person shows the work of them all, and can stop it. A member's shows what the company's agents do for them. */
export class LiveWorkMirror {
  readonly #sender: LiveWorkSender;
  readonly #receiver: LiveWorkReceiver;
  readonly #forMembers: WorkForMembers;
  readonly #fromCompany: LiveWorkReceiver;

  constructor(
    private readonly services: Services,
    timers: Timers = unrefTimers,
  ) {
    const { devices, pcs, bus } = services;
    this.#sender = new LiveWorkSender(services, timers);
    this.#forMembers = new WorkForMembers(services, timers);
    const activity = () => agentActivityOf(bus);
    this.#receiver = new LiveWorkReceiver(services, (pc, entries) => activity().showElsewhere(pc, entries), timers);
    this.#fromCompany = new LiveWorkReceiver(services, (pc, entries) => activity().showCompanys(pc, entries), timers);
    devices.register('sync.live', (message, pc) => {
      const from = pcs.store.get(pc);
      if (from && pcs.isFirms(from)) return this.#fromCompany.receive(message, pc);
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
    else this.#forMembers.linkUp(deviceId);
  }

  linkDown(deviceId: string): void {
    this.#sender.linkDown(deviceId);
    this.#forMembers.linkDown(deviceId);
    for (const receiver of [this.#receiver, this.#fromCompany]) receiver.forget(deviceId);
  }

  stop(): void {
    this.#sender.stop();
    this.#forMembers.stop();
    for (const receiver of [this.#receiver, this.#fromCompany]) receiver.forgetAll();
  }

  #refuseOthers(pc: string, text: string): void {
    if (!this.services.pcs.isOwn(pc)) throw new OstrelError('forbidden', text);
  }
}
