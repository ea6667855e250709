import { errorText, OstrelError } from '../../common/errors.ts';
import { type Device, isOwnDevice } from '../../common/records/device.ts';
import { secondMs } from '../../common/time/durations.ts';
import type { Services } from '../services.ts';
import { type Press, readPress } from './press.ts';
import { tellAgain } from './tell-again.ts';

const answerMs = 5 * secondMs;
/** By PC: the time of the last press that it is known to hold. */
const heldNamespace = 'work.held';

interface Switch {
  last(): Press;
  /** Goes by it when it is the later one. */
  take(press: Press): void;
  changed(): void;
}

/** Tells the person's other PCs of Stop and Resume. One that was away hears of it as it returns, and so does this one. */
export class OwnPcs {
  constructor(
    private readonly services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'bus' | 'pcs' | 'sync' | 'devices'>,
    private readonly here: Switch,
  ) {}

  attach(): () => void {
    const { devices, sync, bus } = this.services;
    devices.register('work.press', (told, pc) => this.#hear(told, pc));
    const stops = [
      sync.links.join({ online: (id) => void this.#tellEach(this.#own().filter((pc) => pc.id === id)) }),
      bus.on('device.upserted', ({ self }) => !self && this.here.last().stopped && this.here.changed()),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** The names of those that are not known to hold the last press. Nobody works on one that is for communication only. */
  unreached(): string[] {
    return this.#own().flatMap((pc) =>
      pc.commOnly || this.#holdsLast(pc) ? [] : (this.services.pcs.nameOf(pc.id) ?? pc.name),
    );
  }

  /** Ends once those in reach have answered. */
  tell(): Promise<void> {
    return this.#tellEach(this.#own().filter((pc) => !this.#holdsLast(pc)));
  }

  /** The PCs of other CEOs keep the same records, and are not the person's. */
  #own(): Device[] {
    const { db, pcs } = this.services;
    // The runtime may end while a Stop is still at its work.
    if (!db.isOpen) return [];
    const self = pcs.self();
    return pcs.own().filter((pc) => isOwnDevice(pc, self));
  }

  #holdsLast({ id }: Pick<Device, 'id'>): boolean {
    return this.services.kv.get<number>(heldNamespace, id) === this.here.last().at;
  }

  async #tellEach(pcs: readonly Device[]): Promise<void> {
    const { devices } = this.services;
    if (this.here.last().at === 0) return;
    const tell = async (pc: Device) => {
      if (!devices.isOnline(pc.id) || (await this.#tell(pc.id))) return;
      void tellAgain(this.services, pc.id, async () => this.#holdsLast(pc) || this.#tell(pc.id));
    };
    await Promise.all(pcs.map(tell));
  }

  /** Whether it needs no second try. */
  async #tell(pc: string): Promise<boolean> {
    const { devices, log, pcs, clock } = this.services;
    try {
      const press = this.here.last();
      const told = { ...press, from: press.from ?? pcs.nameOf() };
      const answer = readPress(await devices.call(pc, 'work.press', told, { timeoutMs: answerMs }), clock.now());
      if (answer) this.#heard(answer, pc);
      return true;
    } catch (error) {
      log.info('stop or resume of agent work not told', { peer: pc, error: errorText(error) });
      // An older one knows no such call.
      return error instanceof OstrelError && ['not_found', 'forbidden'].includes(error.code);
    }
  }

  #hear(told: unknown, pc: string): Press {
    if (!this.#own().some(({ id }) => id === pc))
      throw new OstrelError('forbidden', "Only the person's own PCs stop and resume agent work here.");
    const press = readPress(told, this.services.clock.now());
    if (press) this.#heard(press, pc);
    const last = this.here.last();
    return { ...last, from: last.from ?? this.services.pcs.nameOf() };
  }

  /** A press that is news here goes on to those that the PC may not reach. */
  #heard(press: Press, pc: string): void {
    const { kv, clock } = this.services;
    const before = this.here.last().at;
    this.here.take(press);
    const { at, stopped } = this.here.last();
    if (press.at === at && press.stopped === stopped) kv.set(heldNamespace, pc, at, clock.now());
    this.here.changed();
    if (at !== before) void this.tell();
  }
}
