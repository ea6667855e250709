import { throwBadRequest } from '../../../common/errors.ts';
import type { PhonePoint, PhoneSize } from '../phone-records.ts';
import type { Adb } from './adb.ts';

/** How large the phones' screens are, so that no step goes beside one. */
export class ScreenSizes {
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
