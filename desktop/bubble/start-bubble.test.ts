import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import type { FloatingOptions, FloatingWindow, Rectangle } from '../platform/shell.ts';
import { RuntimeClient } from '../runtime/runtime-client.ts';
import { startBubble } from './start-bubble.ts';

test('on a screen that is twice as fine the bubble is as large as elsewhere, and in no picture of it', async () => {
  const seen: string[] = [];
  let scale = 0;
  const window = {
    bounds: { x: 0, y: 0, width: 1, height: 1 },
    place(at: Rectangle) {
      window.bounds = at;
    },
    show: () => seen.push('shown'),
    hide: () => seen.push('hidden'),
    setClear: (isClear: boolean) => seen.push(isClear ? 'clear' : 'seen'),
    run: async () => {},
    cursor: async () => ({ x: 600, y: 400 }),
    onGone: () => () => {},
    destroy() {},
  };
  const area = { x: 0, y: 0, width: 2000, height: 1600 };
  const { bar, close } = await startBubble({
    company: () => undefined,
    openFloating: async (options: FloatingOptions) => {
      ({ scale } = options);
      return window as unknown as FloatingWindow;
    },
    screens: { list: async () => [{ id: 0, area, workArea: area, scale: 2, primary: true }], capture: Promise.reject },
    shortcuts: undefined,
    rpc: new RuntimeClient(),
    dataDir: tempFolder(),
    script: () => '',
    shot: async ({ x, y }) => {
      seen.push(`picture at ${x} ${y}`);
      return async () => ({ data: new Uint8Array(1), mime: 'image/png', thumb: 'data:' });
    },
    appInFront: false,
    open() {},
    endCall() {},
    shownChanged() {},
    onGone() {},
    log() {},
  });
  onTestFinished(close);
  expect([scale, window.bounds]).toEqual([2, { x: 1880, y: 960, width: 88, height: 88 }]);
  await bar.handle('pull');
  expect(window.bounds).toEqual({ x: 556, y: 356, width: 88, height: 88 });
  seen.length = 0;
  await bar.act({ act: 'open' });
  expect(seen).toEqual(['clear', 'shown', 'picture at 600 400', 'seen']);
});
