import { readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { imageSize } from '../../../machine/files/image-size.ts';
import { decodePng, encodePng } from '../../../machine/png/png-codec.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { damaged, sample } from '../samples.test-support.ts';
import { pngFallback } from './convert-image.ts';
import { imageOfPath } from './image-for-model.ts';
import { prepareVisionImages } from './prepare-vision-images.ts';

test('a PNG survives the codec, and damage to it gives no error', async () => {
  const image = await decodePng(sample('picture.png'));
  expect(image).toMatchObject({ width: 48, height: 32, channels: 3 });
  expect(await decodePng(await encodePng(image!))).toEqual(image);
  for (const broken of damaged(sample('picture.png'), 100)) await pngFallback(broken, 8);
  const thread = await encodePng({ width: 1, height: 70_000, channels: 3, pixels: Buffer.alloc(210_000) });
  expect(await decodePng(thread)).toBeUndefined();
});

test('a picture goes as it is, as a smaller copy, or as a line that says why not', async () => {
  const services = await testServices();
  const clear = await encodePng({ width: 3136, height: 4, channels: 4, pixels: Buffer.alloc(3136 * 4 * 4) });
  const bomb = Buffer.from(clear).fill(0x7f, 16, 24);
  const stored = async (bytes: Buffer, name: string) => {
    const { id, mime } = await services.files.put(bytes, name);
    return { path: services.files.path(id), mime };
  };
  const images = [await stored(sample('picture.jpg'), 'a'), await stored(clear, 'b'), await stored(bomb, 'bomb.png')];

  const photo = Buffer.concat([
    sample('picture.jpg').subarray(0, 2),
    Buffer.from('\xff\xe1\0\x12Exif\0\0at home 1b', 'latin1'),
    sample('picture.jpg').subarray(2),
  ]);
  const [sent] = await prepareVisionImages(services, [await stored(photo, 'photo.jpg')]);
  expect(sent?.type === 'image' && readFileSync(sent.path).includes('at home')).toBe(false);

  const [small, copy, refused] = await prepareVisionImages(services, images);
  expect(small).toEqual({ type: 'image', ...images[0] });
  const shrunk = copy?.type === 'image' && (await decodePng(readFileSync(copy.path)));
  expect(shrunk).toEqual({ width: 1568, height: 2, channels: 3, pixels: Buffer.alloc(1568 * 2 * 3, 255) });
  expect(refused).toEqual({
    type: 'text',
    text: expect.stringMatching(/^\(Image "bomb.png" is not attached.*needs the desktop app/),
  });
});

test('without the desktop, a large photo in a folder is shown smaller, and stands upright', async () => {
  const services = await testServices();
  const { createCanvas } = createRequire(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))(
    '@napi-rs/canvas',
  );
  const photo: Buffer = await createCanvas(4000, 3000).encode('jpeg');
  const onItsSide = Buffer.from('ffe100224578696600004d4d002a00000008000101120003000000010006000000000000', 'hex');
  const path = join(tempFolder(), 'photo.jpg');
  writeFileSync(path, Buffer.concat([photo.subarray(0, 2), onItsSide, photo.subarray(2)]));
  const { data, ...shown } = await imageOfPath(services, path);
  expect(shown).toMatchObject({ mime: 'image/jpeg', width: 1176, height: 1568, converted: true });
  expect(imageSize(Buffer.from(data), 'image/jpeg')).toEqual({ width: 1176, height: 1568 });
});
