import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { downscaleRgb, type Pixels } from '../../../machine/png/pixels.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import { nearestScreen } from '../../platform/nearest-screen.ts';
import type { Picture, Screen, Screens } from '../../platform/services.ts';
import type { Rectangle, ShellPage } from '../../platform/shell.ts';

const defaultEdge = 1600;
const thumbHeight = 64;
const notCaptured = 'The screen could not be captured.';

interface Wanted {
  target: JsonObject;
  maxEdge?: number;
}

interface ShownPicture {
  data: Uint8Array;
  mime: string;
  /** A data address. */
  thumb: string;
}

/** Pictures of the app's window and of this PC's screens, always as PNG. */
export class ScreenCapture {
  constructor(
    private readonly screens: Screens | undefined,
    private readonly page: () => ShellPage | undefined,
    /** They lie over the page, which does not know what they show. */
    private readonly websites: () => Promise<{ png: Uint8Array; at: Rectangle }[]> = async () => [],
  ) {}

  async displays() {
    const screens = await this.#ordered();
    return screens.map(({ area, scale }, index) => {
      return { index, width: area.width, height: area.height, scale, primary: index === 0 };
    });
  }

  async screenshot({ target: { window, display }, maxEdge = defaultEdge }: Wanted) {
    if (window === 'app') {
      const data = Buffer.from(await this.#windowPng());
      return { data, mime: 'image/png', width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
    }
    const screens = await this.#ordered();
    const isWhole = display === 'all' && screens.length > 1;
    const shown = screens[typeof display === 'number' ? display : 0];
    if (!shown) {
      const count = `${screens.length}, counted from 0`;
      throwBadRequest(`There is no display with this number (this PC has ${count}).`);
    }
    const area = isWhole ? around(screens.map((screen) => screen.area)) : shown.area;
    const picture = isWhole ? await this.#together(screens, area, maxEdge) : await this.#capture(area);
    const places = screens.map((screen, index) => ({ index, ...screen.area, primary: index === 0 }));
    const { width, height } = picture;
    return { data: await encodePng(picture), mime: 'image/png', width, height, area, screens: places };
  }

  /** The screen at this place as it is now. What comes back makes the picture of it, and a small one. */
  async screenAt(place: { x: number; y: number }): Promise<() => Promise<ShownPicture>> {
    const screen = nearestScreen(await this.#ordered(), place) ?? throwUnavailable(notCaptured);
    const picture = await this.#capture(screen.area);
    return async () => {
      const width = Math.max(1, Math.round((picture.width * thumbHeight) / picture.height));
      const whole = { x: 0, y: 0, width, height: thumbHeight };
      const small = await joinPictures([{ picture, place: whole }], width, thumbHeight);
      return { data: await encodePng(picture), mime: 'image/png', thumb: dataUrl(await encodePng(small)) };
    };
  }

  async windowDataUrl(): Promise<string> {
    return dataUrl(await this.#windowPng());
  }

  async screenDataUrl(): Promise<string> {
    const [first] = await this.#ordered();
    return dataUrl(await encodePng(await this.#capture(first?.area ?? throwUnavailable(notCaptured))));
  }

  /** The primary one first, the others from left to right. */
  async #ordered(): Promise<Screen[]> {
    const screens = (await this.screens?.list()) ?? throwUnavailable(notCaptured);
    const order = (one: Screen, other: Screen) =>
      Number(other.primary) - Number(one.primary) || one.area.x - other.area.x || one.area.y - other.area.y;
    return [...screens].sort(order);
  }

  async #capture(area: Rectangle): Promise<Pixels> {
    const picture = await this.screens?.capture(area).catch(() => undefined);
    return picture && picture.width > 0 && picture.height > 0 ? asPixels(picture) : throwUnavailable(notCaptured);
  }

  async #together(screens: Screen[], whole: Rectangle, maxEdge: number): Promise<Pixels> {
    const scale = Math.min(1, maxEdge / Math.max(whole.width, whole.height));
    const scaled = (length: number) => Math.round(length * scale);
    const parts = screens.map(async ({ area }) => ({
      picture: await this.#capture(area),
      place: {
        x: scaled(area.x - whole.x),
        y: scaled(area.y - whole.y),
        width: scaled(area.width),
        height: scaled(area.height),
      },
    }));
    return joinPictures(await Promise.all(parts), scaled(whole.width), scaled(whole.height));
  }

  async #windowPng(): Promise<Uint8Array> {
    const page = this.page() ?? throwUnavailable('The app window is closed.');
    const [png, websites] = await Promise.all([page.capture(), this.websites().catch(() => [])]);
    if (png.length === 0) throwUnavailable('The window could not be captured.');
    const whole = websites.length > 0 && (await decodePng(Buffer.from(png)));
    if (!whole) return png;
    const { width, height } = whole;
    const parts: Part[] = [{ picture: whole, place: { x: 0, y: 0, width, height } }];
    for (const { png: shown, at } of websites) {
      const picture = await decodePng(Buffer.from(shown));
      const scale = (picture?.width ?? 0) / at.width;
      const place = { x: Math.round(at.x * scale), y: Math.round(at.y * scale) };
      if (picture) parts.push({ picture, place: { ...place, width: picture.width, height: picture.height } });
    }
    return encodePng(await joinPictures(parts, width, height));
  }
}

function around(areas: Rectangle[]): Rectangle {
  const x = Math.min(...areas.map((area) => area.x));
  const y = Math.min(...areas.map((area) => area.y));
  const right = Math.max(...areas.map((area) => area.x + area.width));
  const bottom = Math.max(...areas.map((area) => area.y + area.height));
  return { x, y, width: right - x, height: bottom - y };
}

const dataUrl = (png: Uint8Array) => `data:image/png;base64,${Buffer.from(png).toString('base64')}`;

interface Part {
  picture: Pixels;
  /** Where it belongs in the whole. */
  place: Rectangle;
}

/** Puts pictures beside each other as their places stand, and black where there is none. */
async function joinPictures(parts: Part[], width: number, height: number): Promise<Pixels> {
  const pixels = Buffer.alloc(width * height * 3);
  for (const { picture, place } of parts) {
    const part = await downscaleRgb(picture, place.width, place.height);
    const end = Math.min(place.width, width - place.x) * 3;
    for (let row = 0; row < Math.min(place.height, height - place.y); row++) {
      const from = row * place.width * 3;
      part.pixels.copy(pixels, ((row + place.y) * width + place.x) * 3, from, from + end);
    }
  }
  return { width, height, channels: 3, pixels };
}

/** A screen has nothing transparent, whatever its fourth byte says. */
function asPixels({ pixels, width, height }: Picture): Pixels {
  const opaque = Buffer.from(pixels);
  for (let at = 3; at < opaque.length; at += 4) opaque[at] = 255;
  return { width, height, channels: 4, pixels: opaque };
}
