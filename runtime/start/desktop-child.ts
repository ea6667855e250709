import { join } from 'node:path';
import type { PowerEvent } from '../../common/desktop/host-adapter.ts';
import { keyringTexts } from '../../common/desktop/keyring-texts.ts';
import type { Port } from '../../common/desktop/port.ts';
import {
  type FromRuntime,
  type LastingMessage,
  type PortClient,
  portProtocol,
  type RuntimeInit,
  type ToRuntime,
} from '../../common/desktop/port-messages.ts';
import { errorText } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { RepairProblem } from '../../common/records/repair-state.ts';
import type { CallerScope } from '../../common/rpc.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import { newToken } from '../../machine/companies/new-token.ts';
import { RuntimeLog } from '../../machine/log/runtime-log.ts';
import { nextRound } from '../../machine/next-round.ts';
import type { Outside } from '../outside/outside.ts';
import { BootState } from '../server/boot/boot-state.ts';
import { RepairDoor } from '../server/repair/repair-door.ts';
import { RepairMode } from '../server/repair/repair-mode.ts';
import { portConnection } from '../server/rpc/port-connection.ts';
import { makeDataPaths } from '../storage/data-paths.ts';
import { keyringSeals, type Seals, sealsWithoutKeyring } from '../storage/host/company-seals.ts';
import { desktopHost, desktopSeals } from '../storage/host/desktop-host.ts';
import { HostRequests } from '../storage/host/host-requests.ts';
import { waitForCompany } from './lock-company.ts';
import { type RuntimeHandle, type StartOptions, startRuntime } from './start-runtime.ts';

/** A start that has run so long did not fail. */
const stableAfterMs = minuteMs;

interface DesktopChildOptions {
  /** The folder of the built app. */
  installDir: string;
  outside: Outside;
  send(message: FromRuntime): void;
}

const scopes: Record<PortClient, CallerScope> = {
  main: { kind: 'owner', person: true, main: true },
  desktop: { kind: 'owner', person: true },
};

/** A runtime that does what its parent, the desktop process, tells it. */
export class DesktopChild {
  readonly #requests: HostRequests;
  readonly #sideListeners = new Set<(update: JsonObject) => void>();
  readonly #powerListeners = new Set<(event: PowerEvent) => void>();
  #runtime?: Promise<RuntimeHandle | RepairHandle>;
  #isOpening = false;

  constructor(private readonly options: DesktopChildOptions) {
    this.#requests = new HostRequests(options.send);
  }

  /** Fails only when the company does not start. */
  async hear(message: ToRuntime, port?: Port): Promise<void> {
    switch (message.type) {
      case 'init':
        this.#runtime = this.#start(message);
        this.options.send({
          type: 'ready',
          token: message.token,
          protocol: portProtocol,
          repair: !('services' in (await this.#runtime)),
        });
        break;
      case 'connect':
        if (port) (await this.#runtime)?.attach(portConnection(port), scopes[message.client]);
        break;
      case 'host-result':
        this.#requests.settle(message);
        break;
      case 'side-view':
        for (const listener of [...this.#sideListeners]) listener(message.update);
        break;
      default:
        if (message.type !== 'shutdown') await this.#pass(message);
    }
  }

  /** Also in the middle of a start, whose end it waits for. Before that, a person may be asked for long. */
  async stop(reason: string): Promise<void> {
    if (!this.#isOpening) return;
    const runtime = await this.#runtime;
    // A call that asked for this restart gets its answer first.
    await nextRound();
    await runtime?.shutdown(reason);
  }

  async #start({ app, offers, token, personToken }: RuntimeInit): Promise<RuntimeHandle | RepairHandle> {
    const { installDir, outside } = this.options;
    const { env } = outside;
    const lock = await this.#takeCompany(app.dataDir);
    process.once('exit', () => lock.close());
    const resourcesDir = join(installDir, 'resources');
    const { seals, problem } = await this.#openKeys(app.dataDir, app.version);
    const host = desktopHost({
      app: { ...app, resourcesDir },
      offers,
      requests: this.#requests,
      seals,
      onPower: (listener) => {
        this.#powerListeners.add(listener);
        return () => void this.#powerListeners.delete(listener);
      },
      onSideView: (listener) => {
        this.#sideListeners.add(listener);
        return () => void this.#sideListeners.delete(listener);
      },
    });
    const options = {
      dataDir: app.dataDir,
      resourcesDir,
      staticDir: join(installDir, 'ui'),
      // The demo must not take the home folder's workspace from a company to come.
      workspaceDir: env.OSTREL_WORKSPACE || (env.OSTREL_TEST_DATA ? join(app.dataDir, 'workspace') : undefined),
      fakeEngine: Boolean(env.OSTREL_TEST_DATA && env.OSTREL_FAKE_ENGINE),
      consoleLog: false,
      host,
      outside,
      version: app.version,
      launchToken: token,
      personToken: personToken ?? newToken('runtime'),
    };
    this.#isOpening = true;
    return startOrRepair(options, problem);
  }

  /** A runtime without a window may have the company, or a former one that is still stopping. */
  async #takeCompany(dataDir: string): Promise<{ close(): void }> {
    let wasHeld = false;
    const lock = await waitForCompany(dataDir, (holder) => {
      wasHeld = true;
      void this.#requests.ask('runtime.waiting', { waits: true, ...(holder && { holder }) });
    });
    if (wasHeld) await this.#requests.ask('runtime.waiting', { waits: false });
    return lock;
  }

  /** While its key is out of reach, a company waits in repair, or the key would be taken for lost. */
  async #openKeys(dataDir: string, version: string): Promise<{ seals: Seals; problem?: RepairProblem }> {
    const keyring = desktopSeals(this.#requests);
    const report = (code: RepairProblem['code'], detail?: string) => ({
      seals: keyring,
      problem: { code, version, detail, at: Date.now() },
    });
    const { available, reason } = await this.#requests.ask<{ available: boolean; reason?: string }>('storage.ready');
    try {
      if (!available) {
        const isShut = reason === keyringTexts.closed;
        const seals = sealsWithoutKeyring(dataDir, isShut);
        return seals ? { seals } : report(isShut ? 'keyring_locked' : 'keyring_unavailable', reason);
      }
      return { seals: await keyringSeals(dataDir, keyring) };
    } catch (error) {
      return report('device_key_unavailable', errorText(error));
    }
  }

  async #pass(message: LastingMessage | Extract<ToRuntime, { type: 'pointer' }>): Promise<void> {
    if (message.type === 'power') {
      for (const listener of [...this.#powerListeners]) listener(message.event);
      return;
    }
    const runtime = await this.#runtime;
    // A company in repair has nobody to tell.
    if (!runtime || !('services' in runtime)) return;
    const { bus, computer, pointers } = runtime.services;
    if (message.type === 'pointer') pointers.point(message.point);
    else if (message.event === 'update.state') bus.emit('update.state', message.data);
    else computer.broker.noteSetup(message.data);
  }
}

/**
 * How the desktop app starts a company. One that cannot come up is there to be repaired; a failure that may pass is
 * thrown, so that the app tries again. `reported` is what the app itself has found, such as a shut keyring.
 */
export async function startOrRepair(
  options: StartOptions,
  reported?: RepairProblem,
): Promise<RuntimeHandle | RepairHandle> {
  const { dataDir, version } = options;
  const journal = new BootState(dataDir);
  const problem = journal.diskProblem(version) ?? reported ?? journal.begin(version).problem;
  if (problem) return startRepair(options, journal, problem);
  try {
    return recorded(await startRuntime(options), journal);
  } catch (error) {
    const found = journal.failed(error, version);
    if (found) return startRepair(options, journal, found);
    throw error;
  }
}

function recorded(runtime: RuntimeHandle, journal: BootState): RuntimeHandle {
  journal.up();
  const timer = unrefTimers.set(() => journal.stable(), stableAfterMs);
  return {
    ...runtime,
    async shutdown(reason) {
      unrefTimers.clear(timer);
      await runtime.shutdown(reason);
      journal.stopped();
    },
  };
}

type RepairHandle = Pick<RuntimeHandle, 'attach' | 'shutdown'>;

/**
 * In place of a company that does not start: the repair methods, and nothing that the failed start has used. The data
 * file stays shut.
 */
function startRepair(options: StartOptions, journal: BootState, problem: RepairProblem): RepairHandle {
  const { host, outside } = options;
  const paths = makeDataPaths({ data: options.dataDir, resources: options.resourcesDir });
  const log = new RuntimeLog({ dir: paths.logs, console: options.consoleLog });
  log.warn('runtime starts in repair mode', { code: problem.code });
  const repair = new RepairMode({ dataDir: paths.data, host, outside, journal, log, problem });
  const door = new RepairDoor(repair, log);
  return {
    attach: (connection) => door.attach(connection),
    async shutdown(reason) {
      log.info('repair mode ends', { reason });
      repair.stop();
      door.close();
      log.close();
    },
  };
}
