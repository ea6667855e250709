import { dropUndefined } from '../../common/columns.ts';
import { OstrelError } from '../../common/errors.ts';
import type { WorkState } from '../../common/records/work-state.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

const byPerson = {
  reason: 'All agent work was stopped by the person.',
  logged: 'all agent work stopped by the person',
};
const byRemoval = {
  reason: 'This PC was removed from the company.',
  logged: 'all agent work stopped: this PC was removed from the company',
};
const place = ['work', 'stop'] as const;
/** Holds this PC's own key: whoever gets a backup of it is another PC. */
const removedPlace = ['work', 'removed'] as const;

type Stop = Pick<WorkState, 'at' | 'stoppedFrom' | 'stoppedRuns'>;

/**
 * The person's emergency stop of all agent work on this PC. It holds over a restart, until they lift it; for a PC that was
 * removed from the company, for good.
 */
export class WorkStopSwitch {
  #stop?: Stop;
  #isRemoved = false;
  /** When it was last thrown. The page takes no state that is older than the one it has. */
  #at: number;
  #announced?: string;

  constructor(private readonly services: Services) {
    this.#at = services.clock.now();
  }

  get stopped(): boolean {
    return this.#stop !== undefined || this.isRemoved;
  }

  /** The company goes on without this PC, whose person reads and exports what is here. */
  get isRemoved(): boolean {
    return this.#isRemoved;
  }

  /** Before the dispatcher starts. */
  restore(): void {
    const { kv, bus, identity } = this.services;
    this.#stop = kv.get<Stop>(...place);
    this.#isRemoved = kv.get(...removedPlace) === identity.fingerprint;
    this.#at = this.#stop?.at ?? this.#at;
    bus.on('agent.activity', () => this.#announce());
  }

  current(): WorkState {
    const { dispatcher, turns } = this.services;
    return {
      stopped: this.stopped,
      ...this.#stop,
      ...(this.isRemoved && { removed: true }),
      at: this.#at,
      working: turns.activity().length > 0 || dispatcher.holdsWork(),
    };
  }

  /** `from`: the name of the device that asked, when it is not this PC. */
  async stop(from?: string): Promise<WorkState> {
    return this.#stop ? this.current() : this.#end(byPerson, from);
  }

  /** Others do the work of its agents now, so it must not go on here as well. */
  async remove(): Promise<void> {
    const { kv, identity } = this.services;
    if (this.isRemoved) return;
    this.#isRemoved = true;
    const ending = this.#end(byRemoval);
    kv.set(...removedPlace, identity.fingerprint, this.#at);
    await ending;
  }

  async #end({ reason, logged }: typeof byPerson, from?: string): Promise<WorkState> {
    const { turns, engines, computer, kv, log } = this.services;
    const runIds = turns.activity().map(({ runId }) => runId);
    const at = this.#throwSwitch();
    this.#stop = dropUndefined({ at, stoppedFrom: from, stoppedRuns: runIds.length });
    // The turns are told first: a disk that is full must not keep them running.
    const endings = runIds.map((runId) => turns.cancelRun(runId, reason));
    computer.activity.cut();
    // Split work hears of it by the event, before the end of one part starts the next.
    this.#announce();
    kv.set(...place, this.#stop, at);
    log.info(logged, { runs: runIds.length, from: from ?? 'this PC' });
    const background = engines
      .all()
      .map((engine) =>
        guardedAsync(log, 'agent work stop: background commands not ended', () => engine.stopBackground?.()),
      );
    await Promise.all([...endings, ...background]);
    return this.#announce();
  }

  resume(from?: string): WorkState {
    const { dispatcher, kv, log } = this.services;
    if (this.isRemoved) throw new OstrelError('conflict', `${byRemoval.reason} Its agents work on the other PCs.`);
    if (!this.#stop) return this.current();
    kv.delete(...place);
    this.#stop = undefined;
    this.#throwSwitch();
    log.info('agent work resumed by the person', { from: from ?? 'this PC' });
    dispatcher.takeUpAll();
    return this.#announce();
  }

  #throwSwitch(): number {
    this.#at = Math.max(this.#at + 1, this.services.clock.now());
    return this.#at;
  }

  #announce(): WorkState {
    const state = this.current();
    const text = JSON.stringify(state);
    if (text !== this.#announced) this.services.bus.emit('work.state', state);
    this.#announced = text;
    return state;
  }
}
