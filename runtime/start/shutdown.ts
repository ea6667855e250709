import { guarded } from '../../machine/log/log.ts';
import type { RuntimeLog } from '../../machine/log/runtime-log.ts';
import type { NetworkParts } from './build-network.ts';
import type { RuntimeCore } from './build-services.ts';
import { runShutdownSteps } from './run-shutdown-steps.ts';
import { shutdownSteps } from './shutdown-steps.ts';

/** Stops the parts that the start has built so far, and so also cleans up after a start that failed half-way. */
export class Shutdown {
  network?: NetworkParts;
  /** The stop functions of the start's own listeners and timers, called before any service stops. */
  readonly watchers: (() => void)[] = [];
  #pending?: Promise<void>;

  constructor(
    private readonly core: RuntimeCore,
    private readonly log: RuntimeLog,
  ) {}

  run(reason: string): Promise<void> {
    this.#pending ??= this.#run(reason);
    return this.#pending;
  }

  async #run(reason: string): Promise<void> {
    const { log } = this;
    log.info('runtime stopping', { reason });
    for (const stop of this.watchers) guarded(log, 'shutdown step failed', stop, { step: 'watchers' });
    await runShutdownSteps(shutdownSteps(this.core.services, this.network), log);
    log.info('runtime stopped', { reason });
    log.close();
  }
}
