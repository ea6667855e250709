import { expect, test } from 'vitest';
import type { Box, HandsArgs } from '../../../common/desktop/hands.ts';
import { decodePng } from '../../../machine/png/png-codec.ts';
import { decodeJpeg } from '../../support/decode-jpeg.ts';
import { playHands } from './play-hands.ts';

test('a picture of a window shows nothing of others, and a password below a window blackens nothing in it', async () => {
  const { start, run, hands, windowOf, element, quiet } = await playHands();
  start('zenity', '--password', '--title=Code');
  const code = await windowOf('Code');
  start('zenity', '--text-info', '--title=Letter', '--width=700', '--height=500');
  const letter = await windowOf('Letter');
  await quiet();
  const field = (await element(code, ({ secret }) => secret === true)).rect as Box;
  /** Whether the point of the screen is black in the picture. */
  const look = async (args: HandsArgs['screenshot'] = {}) => {
    const { data, x, y, width, ...shot } = await hands.call('screenshot', args);
    const picture = await decodePng(Buffer.from(data, 'base64'));
    const isBlack = (px: number, py: number) =>
      picture?.pixels.subarray(((py - y) * width + px - x) * 3).readUIntBE(0, 3) === 0;
    return { ...shot, isBlack };
  };
  const inField = [field[0] + 20, field[1] + 5] as const;
  expect((await look()).isBlack(...inField)).toBe(false);
  await expect(hands.call('screenshot', { hwnd: code })).rejects.toThrow('Other windows lie over all of this one');
  expect((await look({ hwnd: letter })).overlaid).toBeUndefined();

  // Now the letter lies over the left half of the field.
  await run('xdotool', 'windowmove', String(letter), String(field[0] + Math.round(field[2] / 2) - 700), '100');
  await quiet();
  const half = await look({ hwnd: code });
  const dialog = (await hands.call('windows', {})).find(({ hwnd }) => hwnd === code)?.rect as Box;
  expect(half.overlaid).toBe(true);
  expect(half.isBlack(dialog[0] + 5, dialog[1] + 5)).toBe(true);
  expect(half.isBlack(dialog[0] + dialog[2] - 5, dialog[1] + 5)).toBe(false);
  const both = await look();
  expect([both.isBlack(...inField), both.isBlack(field[0] + field[2] - 10, inField[1])]).toEqual([false, true]);

  await hands.call('act', { hwnd: code, action: 'window_minimize' });
  await expect(hands.call('screenshot', { hwnd: code })).rejects.toThrow('minimized');
  const { data, mime } = await hands.call('screenshot', { format: 'jpeg', quality: 60 });
  expect([mime, decodeJpeg(Buffer.from(data, 'base64'))]).toMatchObject(['image/jpeg', { width: 1000, height: 700 }]);
});
