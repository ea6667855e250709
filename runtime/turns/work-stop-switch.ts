import { dropUndefined } from '../../common/columns.ts';
import type { WorkState } from '../../common/records/work-state.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

const stopText = 'All agent work was stopped by the person.';
const place = ['work', 'stop'] as const;

type Stop = Pick<WorkState, 'at' | 'stoppedFrom' | 'stoppedRuns'>;

/** The person's emergency stop of all agent work on this PC. It holds over a restart, until they lift it. */
export class WorkStopSwitch {
  #stop?: Stop;
  /** When it was last thrown. The page takes no state that is older than the one it has. */
  #at: number;
  #announced?: string;

  constructor(private readonly services: Services) {
    this.#at = services.clock.now();
  }

  get stopped(): boolean {
    return this.#stop !== undefined;
  }

  /** Before the dispatcher starts. */
  restore(): void {
    const { kv, bus } = this.services;
    this.#stop = kv.get<Stop>(...place);
    this.#at = this.#stop?.at ?? this.#at;
    bus.on('agent.activity', () => this.#announce());
  }

  current(): WorkState {
    const { dispatcher, turns } = this.services;
    return {
      stopped: this.stopped,
      ...this.#stop,
      at: this.#at,
      working: turns.activity().length > 0 || dispatcher.holdsWork(),
    };
  }

  /** `from`: the name of the device that asked, when it is not this PC. */
  async stop(from?: string): Promise<WorkState> {
    const { turns, engines, computer, kv, log } = this.services;
    if (this.#stop) return this.current();
    const runIds = turns.activity().map(({ runId }) => runId);
    const at = this.#throwSwitch();
    this.#stop = dropUndefined({ at, stoppedFrom: from, stoppedRuns: runIds.length });
    // The turns are told first: a disk that is full must not keep them running.
    const endings = runIds.map((runId) => turns.cancelRun(runId, stopText));
    computer.activity.cut();
    // Split work hears of it by the event, before the end of one part starts the next.
    this.#announce();
    kv.set(...place, this.#stop, at);
    log.info('all agent work stopped by the person', { runs: runIds.length, from: from ?? 'this PC' });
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
