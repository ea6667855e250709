import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { pngFallback } from '../../media/vision/convert-image.ts';
import { shellQuoted } from '../../ot/launcher-texts.ts';
import {
  blockingNote,
  defaultSwipeMs,
  type Opened,
  type OpenTarget,
  type PhoneDriver,
  type PhonePicture,
  type PhonePoint,
  type PhoneSize,
  type PhoneState,
  type PhoneTree,
  type StepOptions,
  type Swipe,
} from '../phone-records.ts';
import { readUiDump, screenSizeOf } from '../screen/read-ui-dump.ts';
import { renderScreen } from '../screen/render-screen.ts';
import type { Adb } from './adb.ts';
import type { AdbDevices } from './adb-devices.ts';
import { requireKeyCode } from './adb-keys.ts';

const mebibyte = 1024 * 1024;
const longestEdge = 1600;
const dumpFile = '/data/local/tmp/ostrel-ui.xml';
/** An older dump would show a screen that is gone, and a newer one may stay nobody's to read. */
const dumpLine = `rm -f ${dumpFile}; uiautomator dump ${dumpFile}; cat ${dumpFile}; rm -f ${dumpFile}`;

const marker = 'TamselWindowFocus:';

const stateLine = `dumpsys -t 2 power; dumpsys -t 2 window policy; echo ${marker}; dumpsys -t 2 window displays`;

/** Android's versions say it in different words. These two are always there, and only their yes tells anything. */
const alwaysThere = /^(?:mDreamingLockscreen|mKeyguardShowingAndNotOccluded)$/;
const keyguardFlags =
  /\b(mDreamingLockscreen|isKeyguardShowing|mShowingLockscreen|mKeyguardShowing|mKeyguardShowingAndNotOccluded)=(true|false)\b/g;
const fingerprintApp = 'com.samsung.android.biometrics.app.setting';
const longestText = 2000;
/** Android starts a program for each command. */
const commandMs = 2 * secondMs;

/** Steps on phones over the Android Debug Bridge. */
export class AdbDriver implements PhoneDriver {
  readonly #sizes: ScreenSizes;
  /** Android lets one program at a time read a phone's screen. */
  readonly #reading = new Map<string, SerialQueue>();

  constructor(
    readonly adb: Adb,
    readonly devices: AdbDevices,
  ) {
    this.#sizes = new ScreenSizes(adb);
  }

  async screenshot(wanted: string | undefined, { signal }: StepOptions = {}): Promise<PhonePicture> {
    const serial = await this.devices.pick(wanted);
    const limits = { timeoutMs: 30 * secondMs, maxBytes: 64 * mebibyte, signal };
    const { bytes } = await this.adb.run(['-s', serial, 'exec-out', 'screencap', '-p'], limits);
    const screen = hasMark(bytes, '\x89PNG') ? imageSize(bytes, 'image/png') : undefined;
    if (!screen) {
      throwUnavailable(
        'The phone returned no screenshot (screen off, locked, or a protected app is open – those show black by design).',
      );
    }
    this.#sizes.learn(serial, screen);
    const fitted =
      Math.max(screen.width, screen.height) > longestEdge ? await pngFallback(bytes, longestEdge) : undefined;
    const { data, width, height } = fitted ?? { data: bytes, ...screen };
    return { serial, data: Buffer.from(data), mime: 'image/png', width, height, scale: screen.width / width, screen };
  }

  async state(wanted: string | undefined, { signal }: StepOptions = {}): Promise<PhoneState> {
    const serial = await this.devices.pick(wanted);
    const { stdout } = await this.adb.shell(serial, stateLine, { timeoutMs: 7 * secondMs, signal });
    return { serial, ...readScreenState(stdout) };
  }

  async uiTree(wanted: string | undefined, { signal, passive }: StepOptions = {}): Promise<PhoneTree> {
    const serial = await this.devices.pick(wanted);
    const queue = this.#reading.get(serial) ?? new SerialQueue();
    this.#reading.set(serial, queue);
    const limits = { timeoutMs: 45 * secondMs, maxBytes: 16 * mebibyte, allowFailure: true, signal };
    const { stdout, stderr } = await queue.run(() => this.adb.shell(serial, dumpLine, limits));
    const start = stdout.indexOf('<hierarchy');
    if (start < 0) {
      const isBusy = /ERROR|null root node|could not get idle state/i.test(stdout + stderr);
      throw new OstrelError(
        passive ? 'timeout' : 'unavailable',
        isBusy
          ? 'The phone could not dump its screen (it may be animating, locked or showing a protected app). Wait a moment and try again.'
          : 'The phone returned no UI tree.',
      );
    }
    const nodes = readUiDump(stdout.slice(start));
    const screen = screenSizeOf(nodes);
    if (screen) this.#sizes.learn(serial, screen);
    return { serial, ...renderScreen(nodes), nodes, screen };
  }

  async tap(wanted: string | undefined, point: PhonePoint, { signal }: StepOptions = {}): Promise<void> {
    const serial = await this.devices.pick(wanted);
    const { x, y } = await this.#sizes.check(serial, point);
    await this.adb.shell(serial, `input tap ${x} ${y}`, { acts: true, signal });
  }

  async swipe(wanted: string | undefined, swipe: Swipe, { signal }: StepOptions = {}): Promise<void> {
    const ms = Math.round(swipe.durationMs ?? defaultSwipeMs);
    if (swipe.via?.length) {
      throwBadRequest('Over ADB a swipe has two points; via (a lock pattern) needs the phone with the Tamsel app.');
    }
    if (!(ms >= 50 && ms <= 10_000)) throwBadRequest('durationMs must be between 50 and 10000.');
    const serial = await this.devices.pick(wanted);
    const from = await this.#sizes.check(serial, swipe.from);
    const to = await this.#sizes.check(serial, swipe.to);
    await this.adb.shell(serial, `input swipe ${from.x} ${from.y} ${to.x} ${to.y} ${ms}`, { acts: true, signal });
  }

  async type(wanted: string | undefined, text: string, { signal }: StepOptions = {}): Promise<undefined> {
    await typeOnPhone(this.adb, () => this.devices.pick(wanted), text, signal);
  }

  async key(wanted: string | undefined, key: string, { signal }: StepOptions = {}): Promise<string> {
    const code = requireKeyCode(key);
    await this.adb.shell(await this.devices.pick(wanted), `input keyevent ${code}`, { acts: true, signal });
    return code;
  }

  async open(wanted: string | undefined, target: OpenTarget, options: StepOptions = {}): Promise<Opened> {
    return openOnPhone(this, wanted, target, options);
  }

  async say(): Promise<never> {
    throwUnavailable(
      'phone.say works only through the Tamsel app on the phone; over ADB the phone has no bubble. I write to the person in the chat instead.',
    );
  }
}

async function openOnPhone(
  driver: AdbDriver,
  wanted: string | undefined,
  { url, package: name, app }: OpenTarget,
  options: StepOptions,
): Promise<Opened> {
  if (app && !url && !name) {
    throwBadRequest(
      'Over ADB I open an app by its package (phone.apps lists them); the name under its icon works on a phone with the Tamsel app.',
    );
  }
  const opened = url ? readUrl(url) : readPackage(name);
  const serial = await driver.devices.pick(wanted);
  const look = () => driver.state(serial, options).catch(() => undefined);
  const before = await look();
  options.signal?.throwIfAborted();
  const blocked = before && (before.locked || before.biometric) ? blockingNote(before) : undefined;
  if (blocked) throw new OstrelError('conflict', `Nothing was opened. ${blocked}`);
  if (!url && before?.front?.pkg === opened) return { opened, already: true };

  await (url ? openLink(driver, serial, opened, options) : openApp(driver, serial, opened, options));
  const after = await look();
  return { opened, ...whatIsKnown(before, after) };
}

async function openLink({ adb }: AdbDriver, serial: string, url: string, { signal }: StepOptions): Promise<void> {
  const line = `am start -a android.intent.action.VIEW -d ${shellQuoted(url)}`;
  const { stdout, stderr } = await adb.privateShell(serial, line, { signal });
  // It says so, and calls that a success.
  const [, problem] = /^Error:?\s*(.*)/im.exec(`${stdout}\n${stderr}`) ?? [];
  if (problem === undefined) return;
  // It may repeat the link, which may be a stored one.
  const why = firstChars(oneLine(problem.replace(/\{.*/s, '').replaceAll(url, 'the link')), 200);
  throwUnavailable(`The phone did not open the link: ${why || 'it gave no reason'}.`);
}

async function openApp({ adb }: AdbDriver, serial: string, name: string, { signal }: StepOptions): Promise<void> {
  const line = `monkey -p ${name} -c android.intent.category.LAUNCHER 1`;
  const { code, stdout, stderr } = await adb.shell(serial, line, { allowFailure: true, signal });
  if (/No activities found|monkey aborted/i.test(stdout + stderr)) {
    throw new OstrelError('not_found', `The app ${name} is not installed or has no launcher screen.`);
  }
  if (code !== 0) throwUnavailable(`The app ${name} could not be opened.`);
}

function whatIsKnown(before: PhoneState | undefined, after: PhoneState | undefined): Omit<Opened, 'opened'> {
  if (after?.biometric) return { biometric: true };
  return before ? {} : { stateUnknown: true };
}

function readUrl(text: string): string {
  const url = tryParseUrl(text.trim()) ?? throwBadRequest('Give a valid URL.');
  if (!/^https?:$/.test(url.protocol)) throwBadRequest('Only http and https links can be opened on the phone.');
  return url.href;
}

function readPackage(text = ''): string {
  const name = text.trim();
  if (!/^[a-z]\w*(?:\.[a-z]\w*)+$/i.test(name)) {
    throwBadRequest('Give a URL or an app package name like com.whatsapp.');
  }
  return name;
}

function readScreenState(output: string): Omit<PhoneState, 'serial'> {
  const text = output.replaceAll('\r', '');
  const at = text.indexOf(`\n${marker}\n`);
  const [policy, focus] = at < 0 ? [text, text] : [text.slice(0, at), text.slice(at)];
  const [, awake] = /mWakefulness=(Awake|Asleep|Dreaming|Dozing)\b/.exec(text) ?? [];
  const [, delegate] = /KeyguardServiceDelegate:?[ \t]*\n[ \t]+showing=(true|false)\b/.exec(policy) ?? [];
  const flags = [...policy.matchAll(keyguardFlags)].flatMap(([, name = '', value]) =>
    value === 'true' || !alwaysThere.test(name) ? [value] : [],
  );
  const shown = [...(delegate ? [delegate] : []), ...flags];
  if (!awake || shown.length === 0) {
    throwUnavailable('This Android version did not report its screen or keyguard state over ADB.');
  }
  const [focused = ''] = /mCurrentFocus=.*/.exec(focus) ?? [];
  const [, pkg] = /\bu\d+ ([\w.]+)\//.exec(focused) ?? [];
  return {
    interactive: awake === 'Awake',
    locked: shown.includes('true'),
    biometric: /BiometricPrompt/i.test(focused) || pkg === fingerprintApp,
    ...(pkg && { front: { pkg } }),
  };
}

/** How large the phones' screens are, so that no step goes beside one. */
class ScreenSizes {
  readonly #known = new Map<string, PhoneSize & { isTurned: boolean }>();

  constructor(private readonly adb: Adb) {}

  /** From a look at the screen, and so in the way it is held now. */
  learn(serial: string, { width, height }: PhoneSize): void {
    this.#known.set(serial, { width, height, isTurned: true });
  }

  /** The point in whole pixels. */
  async check(serial: string, point: PhonePoint): Promise<PhonePoint> {
    const [x, y] = [Math.round(point.x), Math.round(point.y)];
    if (!Number.isFinite(x) || !Number.isFinite(y)) throwBadRequest('Phone coordinates are two numbers, x and y.');
    if (x < 0 || y < 0) throwBadRequest('Phone coordinates start at 0,0 (top left).');
    const size = this.#known.get(serial) ?? (await this.#ask(serial));
    if (!size) return { x, y };
    const { width, height, isTurned } = size;
    const longer = Math.max(width, height);
    if (x >= (isTurned ? width : longer) || y >= (isTurned ? height : longer)) {
      throwBadRequest(
        `(${x}, ${y}) is outside the phone screen (${width}×${height}). Use coordinates from phone.ui_tree.`,
      );
    }
    return { x, y };
  }

  /** The phone tells its size as it is held upright. */
  async #ask(serial: string) {
    const { stdout } = await this.adb.shell(serial, 'wm size');
    const [, width, height] =
      /Override size: (\d+)x(\d+)/.exec(stdout) ?? /Physical size: (\d+)x(\d+)/.exec(stdout) ?? [];
    if (!width || !height) return undefined;
    const size = { width: Number(width), height: Number(height), isTurned: false };
    this.#known.set(serial, size);
    return size;
  }
}

/** Nothing is typed of a text that cannot be typed whole. */
async function typeOnPhone(adb: Adb, pick: () => Promise<string>, text: string, signal?: AbortSignal) {
  if (!text) throwBadRequest('Nothing to type.');
  if (text.length > longestText) throwBadRequest(`Type at most ${longestText} characters at once.`);
  const lines = text.split(/\r?\n/);
  if (!lines.every((line) => /^[ -~]*$/.test(line))) {
    throwBadRequest(
      'Phone typing over ADB supports plain ASCII text only; nothing was typed. Other characters work on a phone with the Tamsel app.',
    );
  }
  const commands = lines.flatMap((line, at) => [...(at > 0 ? ['input keyevent KEYCODE_ENTER'] : []), ...typing(line)]);
  if (commands.length === 0) return;
  const serial = await pick();
  const script = commands.map((command) => `${command} && echo typed || exit 1`).join('\n');
  const timeoutMs = 20 * secondMs + commands.length * commandMs;
  const { code, stdout } = await adb.privateShell(serial, script, { timeoutMs, allowFailure: true, signal });
  const typed = stdout.match(/^typed\r?$/gm)?.length ?? 0;
  if (code === 0 && typed === commands.length) return;
  throw new OstrelError(
    'unknown_effect',
    `The phone stopped taking the text: ${typed} of ${commands.length} pieces were typed, and the next may have been in part. I look at the field (phone.ui_tree) before I type the rest.`,
  );
}

/** Android takes "%s" for a blank, so the two letters go apart where they are meant. */
function typing(line: string): string[] {
  const pieces = line.split(/(?<=%)(?=s)/).filter(Boolean);
  return pieces.map((piece) => `input text ${shellQuoted(piece.replaceAll(' ', '%s'))}`);
}
