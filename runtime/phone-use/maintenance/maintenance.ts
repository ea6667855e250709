import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import { type Adb, type AdbOptions, type AdbResult, shellInput } from '../adb/adb.ts';
import { type AdbDevices, isReady } from '../adb/adb-devices.ts';
import type { PhoneDevice } from '../phone-records.ts';
import { apkInfo, type SdkServices } from '../sdk/android-sdk.ts';
import { type AppsRequest, changeApps } from './apps.ts';
import { type LogRequest, readPhoneLog } from './phone-log.ts';
import { readPhoneStatus } from './phone-status.ts';
import { changeSetting, type SettingRequest } from './setting.ts';

export type MaintenanceRequest =
  | { kind: 'status'; waitS?: number }
  | { kind: 'install'; apk: string }
  | ({ kind: 'setting' } & SettingRequest)
  | ({ kind: 'apps' } & AppsRequest)
  | ({ kind: 'logcat' } & LogRequest);

/** Throws when no command may reach the phone. It is asked before it is known, too. */
export type MaintenanceGuard = (serial: string | undefined, device?: PhoneDevice) => void;

/** Runs adb for the one phone; `private` input goes to its shell unseen by other programs of this PC. */
export interface PhoneCommands {
  device: PhoneDevice;
  run(args: readonly string[], options?: AdbOptions): Promise<AdbResult>;
  shell(line: string, options?: AdbOptions): Promise<string>;
  privateShell(line: string, options?: AdbOptions): Promise<string>;
}

interface Parts {
  adb: Adb;
  devices: AdbDevices;
  sdk: SdkServices;
  guard: MaintenanceGuard;
}

const commandMs = 15 * secondMs;
const commandBytes = 256 * 1024;
const lookEveryMs = 500;

/** Looks after a phone, beside the steps on its screen. */
export async function maintainPhone(
  parts: Parts,
  wanted: string | undefined,
  request: MaintenanceRequest,
  signal?: AbortSignal,
): Promise<object> {
  const waitS = request.kind === 'status' ? (request.waitS ?? 0) : 0;
  if (!Number.isInteger(waitS) || waitS < 0 || waitS > 60) {
    throwBadRequest('waitS must be a whole number from 0 to 60.');
  }
  const device = await findDevice(parts, wanted, waitS, signal);
  if (!device || !isReady(device)) {
    if (request.kind === 'status') {
      return { serial: device?.serial ?? wanted, online: false, state: device?.state ?? 'disconnected' };
    }
    throwUnavailable('No ready ADB device matches. See phone.devices; accept USB debugging on that device if needed.');
  }
  const phone = commandsFor(parts, device, signal);
  const { serial } = device;
  switch (request.kind) {
    case 'status':
      return { serial, online: true, state: device.state, ...(await readPhoneStatus(phone)) };
    case 'install':
      return { serial, ...(await install(parts, phone, request.apk, signal)) };
    case 'setting':
      return { serial, ...(await changeSetting(phone, request)) };
    case 'apps':
      return { serial, ...(await changeApps(phone, request)) };
    case 'logcat':
      return { serial, ...(await readPhoneLog(phone, request)) };
  }
}

async function findDevice(
  { devices, guard }: Parts,
  wanted: string | undefined,
  waitS: number,
  signal = new AbortController().signal,
): Promise<PhoneDevice | undefined> {
  let [serial, last]: [string | undefined, PhoneDevice | undefined] = [wanted, undefined];
  const look = async () => {
    signal.throwIfAborted();
    guard(serial);
    const listed = await devices.list((waitS > 0 ? 5 : 15) * secondMs);
    if (!serial && listed.length > 1) {
      throw new OstrelError('conflict', 'Several ADB devices are attached. Pass serial from phone.devices.');
    }
    last = serial ? listed.find((device) => device.serial === serial) : listed[0];
    serial ??= last?.serial;
    return last && isReady(last) ? 'ready' : undefined;
  };
  if (waitS > 0) await awaitCondition({ everyMs: lookEveryMs, check: look }, { timeoutMs: waitS * secondMs, signal });
  else await look();
  return last;
}

function commandsFor({ adb, guard }: Parts, device: PhoneDevice, signal?: AbortSignal): PhoneCommands {
  const { serial, transport } = device;
  const target = transport && /^\d+$/.test(transport) ? ['-t', transport] : ['-s', serial];
  const run = async (args: readonly string[], options?: AdbOptions) => {
    guard(serial, device);
    return adb.run([...target, ...args], { timeoutMs: commandMs, maxBytes: commandBytes, signal, ...options });
  };
  return {
    device,
    run,
    shell: async (line, options) => (await run(['shell', line], options)).stdout,
    privateShell: async (line, options) => (await run(['shell', 'sh'], { ...options, input: shellInput(line) })).stdout,
  };
}

async function install({ sdk, guard }: Parts, phone: PhoneCommands, apk: string, signal?: AbortSignal) {
  guard(phone.device.serial, phone.device);
  const info = await apkInfo(sdk, apk, signal);
  const { stdout } = await phone.run(['install', apk], { timeoutMs: 120 * secondMs, maxBytes: 65_536 });
  if (!/^Success\s*$/m.test(stdout)) throwUnavailable('ADB did not confirm the APK install.');
  return { installed: true, ...info };
}
