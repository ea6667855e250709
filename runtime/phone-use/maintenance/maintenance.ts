import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { shellQuoted } from '../../ot/launcher-texts.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import { type Adb, type AdbOptions, type AdbResult, shellInput } from '../adb/adb.ts';
import { type AdbDevices, isReady } from '../adb/adb-devices.ts';
import type { PhoneDevice } from '../phone-records.ts';
import { apkInfo, type SdkServices } from '../sdk/android-sdk.ts';
import { type AppsRequest, changeApps } from './apps.ts';
import { type LogRequest, readPhoneLog } from './phone-log.ts';

const displayWords: Record<string, Display> = {
  ON: 'on',
  ON_SUSPEND: 'on',
  OFF: 'off',
  DOZE: 'doze',
  DOZE_SUSPEND: 'doze',
};
const powerWords: Record<string, Display> = { Awake: 'on', Dreaming: 'on', Asleep: 'off', Dozing: 'doze' };
const longestValue = 2048;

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

type Display = 'on' | 'off' | 'doze' | 'unknown';

async function readPhoneStatus({ shell, device }: PhoneCommands): Promise<object> {
  const display = displayState(await shell('dumpsys display', { maxBytes: 1024 * 1024 }));
  const [, awake = ''] = /mWakefulness=(Awake|Asleep|Dreaming|Dozing)\b/.exec(await shell('dumpsys power')) ?? [];
  const battery = await shell('dumpsys battery');
  const version = await property(shell, 'ro.build.version.release', 80);
  const model = (await property(shell, 'ro.product.model', 120)) || device.model;
  return {
    ...display,
    power: powerWords[awake] ?? 'unknown',
    batteryPercent: batteryPercent(battery),
    androidVersion: version || null,
    model: model ?? null,
  };
}

/** What Android reports of the phone's own screen, where all parts of the report agree. */
function displayState(dump: string): { display: Display; displaySource?: string } {
  const blocks = [...dump.matchAll(/DisplayDeviceInfo\{.*?\}/g)]
    .map(([block]) => block)
    .filter((block) => /type (?:INTERNAL|BUILT_IN)\b/.test(block))
    .map((block) => (/\bcommittedState (\w+)/.exec(block) ?? /\bstate (\w+)/.exec(block))?.[1]);
  const words = blocks.length > 0 ? blocks : [...dump.matchAll(/Display Power: state=(\w+)/g)].map(([, word]) => word);
  const [display = 'unknown', ...others] = new Set(words.map((word = '') => displayWords[word] ?? 'unknown'));
  if (others.length > 0 || display === 'unknown') return { display: 'unknown' };
  return { display, displaySource: blocks.length > 0 ? 'built-in display device' : 'Display Power' };
}

function batteryPercent(dump: string): number | null {
  const [level, scale] = ['level', 'scale'].map((name) => {
    const [, digits] = new RegExp(`^\\s*${name}: (\\d+)`, 'm').exec(dump) ?? [];
    return digits === undefined ? undefined : Number(digits);
  });
  return level !== undefined && scale && level <= scale ? Math.round((level / scale) * 100) : null;
}

async function property(shell: PhoneCommands['shell'], name: string, max: number): Promise<string> {
  return firstChars((await shell(`getprop ${name}`)).trim(), max);
}

interface SettingRequest {
  action: 'get' | 'put';
  namespace: 'system' | 'secure' | 'global';
  key: string;
  value?: string;
}

async function changeSetting(phone: PhoneCommands, { action, namespace, key, value }: SettingRequest) {
  if (!/^[\w.][\w.-]{0,127}$/.test(key)) throwBadRequest('Pass a system, secure or global setting and a valid key.');
  const read = async () => {
    const output = await phone.shell(`settings get ${namespace} ${key}`, { maxBytes: 8192 });
    const text = output.replace(/\r?\n$/, '');
    return text === 'null' ? null : text;
  };
  if (action === 'get' && value === undefined) return { namespace, key, value: await read() };
  if (action !== 'put' || value === undefined || value.length > longestValue || /[\u0000-\u001f\u007f]/.test(value)) {
    throwBadRequest(
      `Use get without value, or put with a value of at most ${longestValue} characters and no control characters.`,
    );
  }
  await phone.privateShell(`settings put ${namespace} ${key} ${shellQuoted(value)}`);
  if ((await read()) !== value) {
    throwUnavailable('Android did not read back the requested setting. It may have rejected or normalized the value.');
  }
  return { namespace, key, saved: true };
}
