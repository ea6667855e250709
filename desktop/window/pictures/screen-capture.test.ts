import { expect, test } from 'vitest';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import type { Screen } from '../../platform/services.ts';
import type { Rectangle, ShellPage } from '../../platform/shell.ts';
import { ScreenCapture } from './screen-capture.ts';

/** The first screen is red and stands right of the second, which is blue. */
function twoScreens() {
  const screen = (id: number, area: Rectangle): Screen => ({ id, area, workArea: area, scale: 1, primary: id === 1 });
  const screens = [screen(2, { x: 0, y: 0, width: 40, height: 20 }), screen(1, { x: 40, y: 0, width: 40, height: 30 })];
  return new ScreenCapture(
    {
      list: async () => screens,
      async capture({ x, width, height }) {
        const color = x === 40 ? [255, 0, 0, 0] : [0, 0, 255, 0];
        return {
          width,
          height,
          pixels: Uint8Array.from({ length: width * height * 4 }, (_, at) => color[at % 4] ?? 0),
        };
      },
    },
    () => undefined,
  );
}

test('all screens come in one picture, as they stand beside each other', async () => {
  const { data, ...facts } = await twoScreens().screenshot({ target: { display: 'all' }, maxEdge: 40 });
  expect(facts).toMatchObject({ width: 40, height: 15, area: { x: 0, y: 0, width: 80, height: 30 } });
  const image = await decodePng(data);
  const at = (x: number, y: number) => [...image!.pixels.subarray((y * 40 + x) * 3, (y * 40 + x) * 3 + 3)];
  expect([at(5, 5), at(30, 5), at(5, 13)]).toEqual([
    [0, 0, 255],
    [255, 0, 0],
    [0, 0, 0],
  ]);
});

test('a picture of the window shows the websites over its page', async () => {
  const picture = (width: number, height: number, color: number[]) =>
    encodePng({
      width,
      height,
      channels: 3,
      pixels: Buffer.from(Array.from({ length: width * height }, () => color).flat()),
    });
  const page = { capture: () => picture(40, 30, [255, 0, 0]) } as unknown as ShellPage;
  // A screen with two pixels for each point.
  const website = { png: await picture(20, 10, [0, 0, 255]), at: { x: 15, y: 5, width: 10, height: 5 } };
  const capture = new ScreenCapture(
    undefined,
    () => page,
    async () => [website],
  );
  const { data } = await capture.screenshot({ target: { window: 'app' } });
  const image = await decodePng(data);
  const at = (x: number, y: number) => image?.pixels[(y * 40 + x) * 3 + 2];
  expect([at(29, 15), at(30, 9), at(30, 10), at(39, 19), at(39, 20)]).toEqual([0, 0, 255, 255, 0]);
});

test('the main screen is number 0, and a number too high is refused', async () => {
  const capture = twoScreens();
  expect(await capture.screenshot({ target: {} })).toMatchObject({ area: { x: 40 }, width: 40, height: 30 });
  await expect(capture.screenshot({ target: { display: 2 } })).rejects.toThrow(
    'There is no display with this number (this PC has 2, counted from 0).',
  );
  await expect(capture.windowDataUrl()).rejects.toThrow('The app window is closed.');
});
