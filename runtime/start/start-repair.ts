import { errorText, OstrelError } from '../../common/errors.ts';
import type { RepairProblem } from '../../common/records/repair-state.ts';
import { systemClock } from '../../common/time/clock.ts';
import { RuntimeLog } from '../../machine/log/runtime-log.ts';
import { registerRepairRpc } from '../rpc/backup/register-repair-rpc.ts';
import { registerSessionInfoRpc } from '../rpc/system/register-session-info-rpc.ts';
import type { BootState } from '../server/boot/boot-state.ts';
import { RepairMode } from '../server/repair/repair-mode.ts';
import type { RpcExtras } from '../server/rpc/rpc-extras.ts';
import { RpcHub } from '../server/rpc/rpc-hub.ts';
import { RpcRegistry } from '../server/rpc/rpc-registry.ts';
import type { Services } from '../services.ts';
import { makeDataPaths } from '../storage/data-paths.ts';
import { EventBus } from '../storage/event-bus.ts';
import type { RuntimeHandle, StartOptions } from './start-runtime.ts';

export type RepairHandle = Pick<RuntimeHandle, 'attach' | 'shutdown'>;

/**
 * In place of a company that does not start: the repair methods, and nothing that the failed start has used. The data
 * file stays shut.
 */
export function startRepair(options: StartOptions, journal: BootState, problem: RepairProblem): RepairHandle {
  const { host, outside } = options;
  const paths = makeDataPaths({ data: options.dataDir, resources: options.resourcesDir });
  const log = new RuntimeLog({ dir: paths.logs, console: options.consoleLog });
  log.warn('runtime starts in repair mode', { code: problem.code });
  const repair = new RepairMode({ dataDir: paths.data, host, outside, journal, log, problem });
  const bus = new EventBus((error, event) => log.warn('bus listener failed', { event, error: errorText(error) }));
  const services = withoutCompany({ clock: systemClock, log, paths, host, outside, repair, bus });

  const registry = new RpcRegistry();
  registerRepairRpc(registry);
  registerSessionInfoRpc(registry);
  // Every page subscribes first; here nothing happens that it could hear of.
  registry.add('events.subscribe', { agent: 'open', params: {} }, () => ({ ok: true }));
  // The version that does not start can still be replaced by an update, which has nothing to wait for.
  const main = { agent: 'setup', secure: true, params: {} } as const;
  registry.add('system.restartReadiness', main, () => ({ ready: true, reasons: [] }));
  registry.add('system.prepareRestart', main, () => ({ ok: true }));
  registry.add('devices.bye', main, () => ({ ok: true, sleeper: false }));
  const rpc = new RpcHub(services, {} as RpcExtras, registry);
  return {
    attach: (connection, scope = { kind: 'owner' }) => rpc.attach(connection, scope),
    async shutdown(reason) {
      log.info('repair mode ends', { reason });
      repair.stop();
      rpc.close();
      log.close();
    },
  };
}

/** A container whose other services refuse whatever they are asked. */
function withoutCompany(ground: Partial<Services>): Services {
  const refusing = new Proxy(
    {},
    {
      get: () => () => {
        throw new OstrelError('unavailable', 'The company did not start. The Tamsel window says what can be done.');
      },
    },
  );
  return new Proxy(ground, {
    get: (known, name) => (name in known ? Reflect.get(known, name) : refusing),
  }) as Services;
}
