import type { Picture, Screen, Screens } from '../../../services.ts';
import type { Rectangle } from '../../../shell.ts';
import type { Desk } from '../../../x11/desk.ts';
import { askExtension } from './ask-extension.ts';

const asPixels = 2;
const allPlanes = 0xffffffff;
const usualDpi = 96;

export class X11Screens implements Screens {
  constructor(private readonly desk: Desk) {}

  async list(): Promise<Screen[]> {
    const { desk } = this;
    // The primary one comes first.
    const areas = await askExtension<Rectangle[]>(desk, 'xinerama', 'QueryScreens');
    const [x, y, width, height] = await desk.property(desk.root, '_NET_WORKAREA');
    const free = width && height ? { x: x ?? 0, y: y ?? 0, width, height } : undefined;
    const scale = await this.#scale();
    return areas.map((area, id) => ({
      id,
      area,
      workArea: (free && overlap(area, free)) ?? area,
      scale,
      primary: id === 0,
    }));
  }

  async capture({ x, y, width, height }: Rectangle): Promise<Picture> {
    const { desk } = this;
    const { data } = await desk.ask<{ data: Buffer }>('GetImage', asPixels, desk.root, x, y, width, height, allPlanes);
    if (data.length !== width * height * 4) throw new Error('The screen has too few colors.');
    const pixels = Uint8Array.from(data);
    const points = new Uint32Array(pixels.buffer);
    // Red and blue change places.
    for (const [at, point] of points.entries()) {
      points[at] = (point & 0xff00ff00) | ((point & 0xff) << 16) | ((point >>> 16) & 0xff);
    }
    return { pixels, width, height };
  }

  async #scale(): Promise<number> {
    const { desk } = this;
    const settings = await desk.atom('RESOURCE_MANAGER');
    const { data } = await desk.ask<{ data: Buffer }>('GetProperty', 0, desk.root, settings, 0, 0, 16_384);
    const dpi = Number(/^Xft\.dpi:\s*(\d+)/m.exec(data.toString())?.[1]);
    return dpi ? dpi / usualDpi : 1;
  }
}

function overlap(one: Rectangle, other: Rectangle): Rectangle | undefined {
  const x = Math.max(one.x, other.x);
  const y = Math.max(one.y, other.y);
  const width = Math.min(one.x + one.width, other.x + other.width) - x;
  const height = Math.min(one.y + one.height, other.y + other.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}
