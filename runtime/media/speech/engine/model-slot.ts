import { SerialQueue } from '../../../../common/serial-queue.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import type { IdleStopper } from '../../../../machine/processes/idle-stopper.ts';
import { idleStopper } from '../../../../machine/processes/idle-stopper.ts';
import type { EngineProcess } from './engine-process.ts';

interface SlotOptions {
  idleMs: number;
  timers: Timers;
  unloadedIdle(): void;
}

/** The place of one model in memory: loaded on first use, unloaded when idle, loaded anew after its process died. */
export class ModelSlot {
  /** Jobs on one model run one after another. */
  readonly queue = new SerialQueue();
  readonly #idle: IdleStopper;
  readonly #loads = new SharedWork<EngineProcess>();
  #engine?: EngineProcess;

  constructor({ idleMs, timers, unloadedIdle }: SlotOptions) {
    const stop = () => {
      if (this.loaded) unloadedIdle();
      void this.unload();
    };
    this.#idle = idleStopper({ idleMs, timers, stop });
  }

  get loaded(): boolean {
    return this.#engine?.ended === false;
  }

  /** The model stays loaded while the work lasts. */
  async use<Result>(load: () => Promise<EngineProcess>, work: (engine: EngineProcess) => Promise<Result>) {
    const release = this.#idle.hold();
    try {
      const engine = this.#engine?.ended === false ? this.#engine : await this.#loads.run('', load);
      this.#engine = engine;
      return await work(engine);
    } finally {
      release();
    }
  }

  /** Leaves a model alone that is in use. The memory is free when this resolves. */
  async unload(): Promise<void> {
    if (this.#idle.busy) return;
    this.#idle.clear();
    await this.#engine?.stop();
  }
}
