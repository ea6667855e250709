import { join } from 'node:path';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ProcessLease } from '../../../machine/processes/process-lease.ts';
import type { Adb } from '../adb/adb.ts';
import { type AdbDevices, isReady } from '../adb/adb-devices.ts';
import { runProgram } from '../adb/run-program.ts';
import { type SdkServices, sdkProgram } from './android-sdk.ts';
import { sdkFolders } from './sdk-places.ts';

export interface EmulatorRequest {
  action: 'list' | 'boot' | 'stop' | 'status';
  avd?: string;
  headless?: boolean;
}

const avdName = /^\w[\w.-]{0,119}$/;
const mostListed = 256;
const mostShown = 64;
const bootNote =
  'Use phone.emulator status to see ADB transports; online means ADB is ready, not that Android has finished booting.';

/** Android's virtual phones. Those that are started here end with the runtime. */
export class Emulators {
  readonly #owned = new Map<string, ProcessLease>();

  constructor(
    private readonly services: SdkServices,
    private readonly adb: Adb,
    private readonly devices: AdbDevices,
  ) {}

  async run({ action, avd, headless }: EmulatorRequest, signal?: AbortSignal): Promise<object> {
    const needsName = action === 'boot' || action === 'stop';
    const isNamed = avd === undefined ? !needsName : needsName && avdName.test(avd);
    if (!isNamed || (headless !== undefined && action !== 'boot')) {
      throwBadRequest('Pass avd with boot or stop, and headless only with boot.');
    }
    const program = await this.#program();
    if (action === 'list') return { avds: await this.#list(program, signal) };
    if (action === 'status' || avd === undefined) return this.#status();
    return action === 'stop' ? this.#stop(avd) : this.#boot(program, { avd, headless, signal });
  }

  async #program(): Promise<string> {
    for (const folder of sdkFolders(this.services.outside)) {
      const path = await sdkProgram(this.services, join(folder, 'emulator'), 'emulator');
      if (path) return path;
    }
    throwUnavailable('No emulator on this PC. Install the Android SDK Emulator or select the PC with it.');
  }

  async #list(command: string, signal?: AbortSignal): Promise<string[]> {
    const { supervisor, outside } = this.services;
    const program = { command, args: ['-list-avds'], env: outside.env };
    const limits = { timeoutMs: 15 * secondMs, maxBytes: 65_536, signal };
    const { code, stdout } = await runProgram(supervisor, program, limits);
    if (code !== 0) throwUnavailable('The SDK emulator could not list AVDs.');
    const names = stdout
      .toString()
      .split('\n')
      .map((line) => line.trim());
    return names.filter((name) => avdName.test(name)).slice(0, mostListed);
  }

  async #status(): Promise<object> {
    const adbAvailable = await this.adb.available();
    const listed = adbAvailable ? await this.devices.list() : [];
    const transports = listed
      .filter(({ serial }) => /^emulator-\d+$/.test(serial))
      .map((device) => ({ serial: device.serial, state: device.state, online: isReady(device) }));
    return { managed: [...this.#owned.keys()], adbAvailable, transports: transports.slice(0, mostShown) };
  }

  async #stop(avd: string): Promise<object> {
    const lease = this.#owned.get(avd);
    if (!lease) {
      throw new OstrelError('not_found', 'Tamsel did not start that emulator in this session. Nothing was stopped.');
    }
    await lease.release();
    if (this.#owned.has(avd)) {
      throw new OstrelError('timeout', 'The emulator has not exited yet. Check phone.emulator status.');
    }
    return { avd, stopped: true };
  }

  async #boot(
    command: string,
    { avd, headless = true, signal }: { avd: string; headless?: boolean; signal?: AbortSignal },
  ) {
    if (!(await this.#list(command, signal)).includes(avd)) {
      throw new OstrelError('not_found', 'That AVD does not exist. See phone.emulator list.');
    }
    // Without an adb server, the emulator would start one that stays.
    if (await this.adb.available()) await this.devices.list();
    signal?.throwIfAborted();
    if (this.#owned.has(avd)) {
      throw new OstrelError('conflict', 'Tamsel already started that AVD. See phone.emulator status.');
    }
    const lease = this.services.supervisor.spawn({
      command,
      args: ['-avd', avd, '-no-snapshot-save', ...(headless ? ['-no-window', '-no-audio'] : [])],
      env: this.adb.env,
      owner: 'phone emulator',
      stdio: 'ignore',
    });
    if (lease.pid === undefined) throwUnavailable('The SDK emulator could not be started.');
    this.#owned.set(avd, lease);
    void lease.exited.then(() => this.#owned.get(avd) === lease && this.#owned.delete(avd));
    return { avd, starting: true, headless, note: bootNote };
  }
}
