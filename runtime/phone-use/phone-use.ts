import { isDeepStrictEqual } from 'node:util';
import { OstrelError, throwUnavailable } from '../../common/errors.ts';
import type { DeviceCaps } from '../../common/records/device-caps.ts';
import { secondMs } from '../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import type { ReplayStroke } from '../computer/recordings/replay-timeline.ts';
import type { Services } from '../services.ts';
import { Adb } from './adb/adb.ts';
import { AdbDevices } from './adb/adb-devices.ts';
import { AdbDriver } from './adb/adb-driver.ts';
import { WirelessPhones } from './adb/wireless.ts';
import { AppSteps } from './app/app-steps.ts';
import { type ExpectedScreen, enterOnPhone, recordOnPhone } from './app/person-input.ts';
import { PhoneAppDriver } from './app/phone-app-driver.ts';
import { copyPhoneFile, type FileCall, type PhoneCopy, type SendToPhone } from './files/copy-phone-file.ts';
import { readList } from './files/file-answers.ts';
import { type MaintenanceRequest, maintainPhone } from './maintenance/maintenance.ts';
import { maintenanceGuard } from './maintenance/maintenance-guard.ts';
import { modelKey } from './model-key.ts';
import {
  type OpenTarget,
  type PhoneDevice,
  type PhoneDriver,
  type PhonePoint,
  phonesText,
  type StepOptions,
  type Swipe,
} from './phone-records.ts';
import { Emulators } from './sdk/emulators.ts';

type PhoneServices = Pick<Services, 'bus' | 'log' | 'supervisor' | 'finder' | 'outside' | 'pcs' | 'devices'>;

const leastStepMs = 1 * secondMs;
/** Else whoever asks would no longer hear how a copy goes on. */
const toSayMs = 2 * secondMs;
/** A phone's app knows only these. */
const appKeys = /^\s*(?:wakeup|back|home|recents|app_switch|notifications|quick_settings|enter)\s*$/i;
const overAdbText =
  'Input recordings work through the Tamsel app with phone use on (skill phone-access); this phone is reached over ADB only. Nothing was touched.';

/**
 * Agents' use of phones. Each step takes the best way to its phone: through the Tamsel app, or over ADB. An agent names a
 * phone as `devices` lists it, or not at all when there is one.
 */
export class PhoneUse implements PhoneDriver {
  readonly adb: Adb;
  readonly wireless: WirelessPhones;
  readonly emulators: Emulators;
  readonly app: PhoneAppDriver;
  readonly cabled: AdbDriver;
  readonly #stops: (() => void)[] = [];
  #announced?: DeviceCaps;

  constructor(private readonly services: PhoneServices) {
    const { bus, pcs } = services;
    this.adb = new Adb(services);
    const devices = new AdbDevices(this.adb, () => this.#announce());
    this.cabled = new AdbDriver(this.adb, devices);
    this.wireless = new WirelessPhones(this.adb, devices);
    this.emulators = new Emulators(services, this.adb, devices);
    this.app = new PhoneAppDriver(new AppSteps(bus, (id) => pcs.nameOf(id)));
  }

  /** From now on this PC's others learn which phones hang on it. */
  async start(): Promise<void> {
    this.#stops.push(this.services.bus.on('phoneUse.attached', () => this.#announce()));
    this.#announce();
    await guardedAsync(this.services.log, 'phones on a cable not listed', () => this.devices());
  }

  async stop(): Promise<void> {
    for (const stop of this.#stops.splice(0)) stop();
    this.app.steps.stop();
    await this.adb.stop();
  }

  /** Nothing for a phone whose app is not attached here. */
  useOf(deviceId: string): 'on' | 'off' | undefined {
    const phone = this.app.steps.phones.get(deviceId);
    return phone && (phone.ready ? 'on' : 'off');
  }

  /** The device ids of attached app phones, and the serials of phones that adb reaches. */
  here(): { app: string[]; adb: string[] } {
    return { app: this.app.steps.phones.ids(), adb: this.cabled.devices.attached };
  }

  adbInstalled(): boolean {
    return this.adb.installed;
  }

  async available(): Promise<boolean> {
    return this.here().app.length > 0 || (await this.adb.available().catch(() => false));
  }

  async devices(): Promise<PhoneDevice[]> {
    return [...this.app.devices(), ...(await this.#cabledDevices())];
  }

  /** The one that is meant now. A step that is looked at or asked about first names it from then on, whichever phones link meanwhile. */
  async meant(wanted?: string): Promise<string> {
    if (wanted) return wanted;
    const { driver } = await this.#route();
    return driver === this.app ? this.app.steps.phones.pick() : this.cabled.devices.pick();
  }

  async screenshot(wanted?: string, options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.screenshot(serial, options);
  }

  async state(wanted?: string, options?: StepOptions, aside?: boolean) {
    const { driver, serial } = await this.#route(wanted);
    return driver.state(serial, options, aside);
  }

  async uiTree(wanted?: string, options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.uiTree(serial, options);
  }

  async tap(wanted: string | undefined, point: PhonePoint, options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.tap(serial, point, options);
  }

  async swipe(wanted: string | undefined, swipe: Swipe, options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.swipe(serial, swipe, options);
  }

  async type(wanted: string | undefined, text: string, options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.type(serial, text, options);
  }

  async key(wanted: string | undefined, key: string, options?: StepOptions) {
    const { driver, serial, isMatched } = await this.#route(wanted);
    return isMatched && !appKeys.test(key) ? this.cabled.key(wanted, key, options) : driver.key(serial, key, options);
  }

  async open(wanted: string | undefined, target: OpenTarget, options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.open(serial, target, options);
  }

  async say(wanted: string | undefined, text: string, buttons?: readonly string[], options?: StepOptions) {
    const { driver, serial } = await this.#route(wanted);
    return driver.say(serial, text, buttons, options);
  }

  /** The person's own touches, for a secret that is no text. */
  async record(wanted: string | undefined, options: StepOptions) {
    return recordOnPhone(this.app.steps, await this.#throughApp(wanted), options);
  }

  async enter(
    wanted: string | undefined,
    input: { strokes: readonly ReplayStroke[]; expect: ExpectedScreen },
    options: StepOptions,
  ): Promise<void> {
    return enterOnPhone(this.app.steps, await this.#throughApp(wanted), input, options);
  }

  /** Some of a folder's files, and where the list goes on. */
  async listFiles(wanted: string | undefined, folder: { path: string; after?: string }, call: FileCall) {
    return readList(await this.#filesOf(wanted, call)({ action: 'list', ...folder }));
  }

  /** Copies a shared file of the phone's to this PC, or one to it. Several phones may get the same file at once. */
  async copyFile(wanted: string | undefined, copy: PhoneCopy, call: FileCall): Promise<object> {
    const phone = copy.action === 'push' ? this.app.steps.phones.pick(wanted) : wanted;
    return copyPhoneFile(phone, { ...copy, ...call, send: this.#filesOf(phone, call) });
  }

  /** All messages go to the phone that got the first, whichever phones link meanwhile. */
  #filesOf(wanted: string | undefined, { by, signal, msLeft }: FileCall): SendToPhone {
    const { steps } = this.app;
    let phone = wanted;
    return async (message, { isClosing } = {}) => {
      phone = steps.phones.pick(phone);
      const usualMs = { abort: 3000, pause: 3000, pull: 90_000, push: 90_000 }[message.action] ?? 20_000;
      const withinMs = isClosing ? Infinity : Math.max(leastStepMs, msLeft() - toSayMs);
      // The last message of a file to the phone is the one that puts it in its place.
      const acts = message.action === 'finish' && 'sha256' in message;
      const step = { op: 'files', args: message, deadlineMs: Math.min(usualMs, withinMs), acts };
      return steps.ask(phone, step, { by, signal: isClosing ? undefined : signal });
    };
  }

  /** Never on a phone whose person has turned phone use off. */
  maintain(wanted: string | undefined, request: MaintenanceRequest, signal?: AbortSignal): Promise<object> {
    const { adb, cabled, services } = this;
    const guard = maintenanceGuard(this.app);
    return maintainPhone({ adb, devices: cabled.devices, sdk: services, guard }, wanted, request, signal);
  }

  async #throughApp(wanted?: string): Promise<string | undefined> {
    const { driver, serial } = await this.#route(wanted);
    return driver === this.app ? serial : throwUnavailable(overAdbText);
  }

  async #route(wanted?: string): Promise<Route> {
    // Of a phone that is away, the app's words say more than those of an adb that is not there.
    if (!(await this.available())) return { driver: this.app, serial: wanted };
    return routeTo(wanted, this, () => this.#cabledDevices());
  }

  async #cabledDevices(): Promise<PhoneDevice[]> {
    const isThere = await this.adb.available().catch(() => false);
    return isThere ? this.cabled.devices.list().catch(() => []) : [];
  }

  #announce(): void {
    const { app, adb } = this.here();
    const caps = { appPhones: app.length > 0 ? app : undefined, adbPhones: adb.length > 0 ? adb : undefined };
    if (isDeepStrictEqual(caps, this.#announced)) return;
    this.#announced = caps;
    guarded(this.services.log, 'phones not announced', () => this.services.devices.updateSelf({ caps }));
  }
}

interface Route {
  driver: PhoneDriver;
  serial?: string;
  /** It was named as adb knows it, and is reached through its app. */
  isMatched?: true;
}

/** The way of one step. A phone that adb reaches too is found among those with the app by its model. */
async function routeTo(
  wanted: string | undefined,
  { app, cabled }: Pick<PhoneUse, 'app' | 'cabled'>,
  listCabled: () => Promise<PhoneDevice[]>,
): Promise<Route> {
  const phones = app.devices();
  if (phones.length === 0) return { driver: cabled, serial: wanted };
  if (!wanted || phones.some(({ serial }) => serial === wanted)) return { driver: app, serial: wanted };
  const listed = await listCabled();
  if (!cabled.devices.problem && !listed.some(({ serial }) => serial === wanted)) {
    const text = `No phone with the serial ${wanted} is connected. Connected: ${phonesText([...phones, ...listed])}.`;
    throw new OstrelError('not_found', text);
  }
  const key = modelKey(listed.find(({ serial }) => serial === wanted)?.model);
  const isAlone = listed.filter(({ model }) => modelKey(model) === key).length === 1;
  const matching = key && isAlone ? phones.filter(({ model, name }) => modelKey(model ?? name).endsWith(key)) : [];
  const [match] = matching;
  if (matching.length !== 1 || match?.state !== 'device') return { driver: cabled, serial: wanted };
  return { driver: app, serial: match.serial, isMatched: true };
}
