import { expect, test } from 'vitest';
import type { HostPicture } from '../../../common/desktop/host-adapter.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import { fitPng } from './fit-png.ts';
import { hostScreenshot } from './screenshot.ts';

const png = (width: number, height: number) =>
  encodePng({ width, height, channels: 4, pixels: Buffer.alloc(width * height * 4) });

test('a point of the picture leads back to its place on the screen', async () => {
  const picture: HostPicture = { data: await png(384, 216), mime: 'image/png', width: 384, height: 216 };
  const area = { x: 1920, y: 0, width: 384, height: 216 };
  const shot = await hostScreenshot({ capture: async () => ({ ...picture, area }) }, 1, 160, 5);
  expect(shot).toMatchObject({ width: 160, height: 90, scale: 2.4, origin: { x: 1920, y: 0 }, mime: 'image/png' });
  // What was clear lies on white.
  expect((await decodePng(shot.data))?.pixels.every((value) => value === 255)).toBe(true);
  await expect(hostScreenshot({}, 0, 160, 5)).rejects.toThrow('no screen to capture');
});

test('a picture that is small enough, or that our codec does not read, stays as it is', async () => {
  const small = await png(100, 50);
  const palette = Buffer.from(await png(400, 300));
  palette[25] = 3;
  expect(await fitPng(small, 100)).toMatchObject({ data: small, width: 100, scale: 1 });
  expect(await fitPng(palette, 100)).toMatchObject({ data: palette, width: 400, height: 300, scale: 1 });
  expect(await fitPng(Buffer.from('GIF89a'), 100)).toMatchObject({ width: 0, height: 0, scale: 1 });
});
