import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { pngFallback } from '../../media/vision/convert-image.ts';
import {
  defaultSwipeMs,
  type Opened,
  type OpenTarget,
  type PhoneDriver,
  type PhonePicture,
  type PhonePoint,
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
import { openOnPhone } from './open-on-phone.ts';
import { readScreenState, stateLine } from './read-screen-state.ts';
import { ScreenSizes } from './screen-sizes.ts';
import { typeOnPhone } from './type-on-phone.ts';

const mebibyte = 1024 * 1024;
const longestEdge = 1600;
const dumpFile = '/data/local/tmp/ostrel-ui.xml';
/** An older dump would show a screen that is gone, and a newer one may stay nobody's to read. */
const dumpLine = `rm -f ${dumpFile}; uiautomator dump ${dumpFile}; cat ${dumpFile}; rm -f ${dumpFile}`;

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
