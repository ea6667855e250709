import type { AppToken } from '../../common/app-token.ts';
import { errorText } from '../../common/errors.ts';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import type { Log } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { EventBus } from '../storage/event-bus.ts';
import { KvStore } from '../storage/kv-store.ts';
import { buildSync } from '../sync/build-sync.ts';
import { openCompanyData } from './open-company-data.ts';
import { runShutdownSteps } from './run-shutdown-steps.ts';
import { type Ground, serviceBuilders } from './service-builders.ts';
import { shutdownSteps } from './shutdown-steps.ts';

export interface BuildOptions {
  host: Services['host'];
  outside: Services['outside'];
  paths: DataPaths;
  log: Log;
  version: string;
  fakeEngine: boolean;
  launchToken: AppToken;
  personToken?: AppToken;
  /** The runtime's own loopback address; absent when nothing will listen. */
  baseUrl?(): string;
  clock?: Clock;
}

export interface RuntimeCore {
  services: Services;
}

/** A failure stops what was built by then, and closes the data file. */
export async function buildServices(options: BuildOptions): Promise<RuntimeCore> {
  const { host, outside, paths, log, clock = systemClock } = options;
  const { db, identity } = await openCompanyData(options, clock);
  const bus = new EventBus((error, event) => log.warn('bus listener failed', { event, error: errorText(error) }));
  const ground: Ground = { clock, log, paths, host, outside, identity, db, kv: new KvStore(db), bus };
  const services = ground as Services;
  try {
    for (const [name, build] of Object.entries(serviceBuilders)) {
      const built = build(services, options);
      Object.assign(services, { [name]: built instanceof Promise ? await built : built });
    }
    buildSync(services);
    services.chats.ensureCompanyRoom();
    return { services };
  } catch (error) {
    await runShutdownSteps(shutdownSteps(services), log);
    throw error;
  }
}
