import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { LiveInput } from '../../common/browser/live-input.ts';
import { phoneScreen } from './browser.ts';
import { openViews } from './gallery.ts';

/** Stands in the page. */
declare const played: {
  sent: LiveInput[];
  scales: number[];
  keys: { current: HTMLInputElement | null };
  props: { value: { takeover?: boolean; mode?: 'pad'; keys?: undefined } };
};

const view = 'live/remote/remote-frame-view.test-support.tsx';
/** The picture of 1200 × 800 fills the width: a pixel of the screen is three of its own. */
const phone = { ...phoneScreen, viewport: { width: 400, height: 600 }, deviceScaleFactor: 1 };

/** What was sent since the last look, each as a few words. */
async function sent(page: Page): Promise<string[]> {
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)));
  return (await page.evaluate(() => played.sent.splice(0))).map(shortly);
}

function shortly(input: LiveInput): string {
  if (input.kind === 'text') return `text ${input.text}`;
  if (input.kind === 'key') return `${input.key} ${input.type}`;
  const at = `at ${Math.round(input.x)} ${Math.round(input.y)}`;
  if (input.kind === 'wheel') return `wheel ${input.deltaX} ${input.deltaY} ${at}`;
  const { type, button, buttons, clicks } = input;
  return [type, button, buttons, clicks && `×${clicks}`, at].filter((word) => word !== undefined).join(' ');
}

/** Fingers whose time is the test's own. */
async function startFingers(page: Page) {
  const device = await page.context().newCDPSession(page);
  let now = Date.now() / 1000;
  const tell = (type: 'touchStart' | 'touchMove' | 'touchEnd', points: number[][]) =>
    device.send('Input.dispatchTouchEvent', {
      type,
      timestamp: now,
      touchPoints: points.map(([x = 0, y = 0], id) => ({ x, y, id })),
    });
  return {
    wait: (ms: number) => void (now += ms / 1000),
    /** Each step is where the fingers are. */
    async drag(...steps: number[][][]) {
      await tell('touchStart', steps[0]!);
      for (const step of steps.slice(1)) await tell('touchMove', step);
      now += 0.1;
      await tell('touchEnd', []);
    },
  };
}

test('mouse and keys go to the page until Escape, and a button is released where it was last seen', async () => {
  const page = await openViews(view, { viewport: { width: 700, height: 400 } });
  const surface = page.getByRole('application', { name: /^Browser of Ada\. You are using this browser/ });
  await expect.poll(() => surface.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.mouse.click(150, 100);
  expect(await sent(page)).toEqual(['move 0 at 200 200', 'down left 1 ×1 at 200 200', 'up left 0 ×1 at 200 200']);
  await page.mouse.click(20, 100);
  await page.mouse.move(150, 100);
  await page.mouse.wheel(0, 30);
  await page.mouse.down({ button: 'right' });
  await page.mouse.move(150, 900);
  expect(await sent(page)).toEqual([
    'move 0 at 200 200',
    'wheel 0 30 at 200 200',
    'down right 2 ×1 at 200 200',
    'up right 2 ×1 at 200 200',
  ]);
  await page.mouse.up({ button: 'right' });

  await page.keyboard.press('Tab');
  await surface.evaluate((element) => {
    // Tests beside this one share the browser's clipboard.
    addEventListener('paste', (event) => event.isTrusted && event.stopImmediatePropagation(), true);
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'two\u0007 words');
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Escape');
  await page.keyboard.press('x');
  expect(await sent(page)).toEqual(['Tab down', 'Tab up', 'text two words', 'Control down', 'Control up']);

  await page.evaluate(() => (played.props.value = { takeover: false }));
  await surface.waitFor({ state: 'detached' });
  await page.mouse.click(150, 100);
  expect(await sent(page)).toEqual([]);
});

test('accents and words of an input method arrive as they were put together', async () => {
  const page = await openViews(view, { viewport: { width: 700, height: 400 } });
  await page.evaluate(() => (played.props.value = { keys: undefined }));
  await page.mouse.click(150, 100);
  await sent(page);
  const keyboard = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  for (const text of ['´', 'に', 'にほ']) await compose(text);
  expect(await sent(page)).toEqual([]);
  await keyboard.send('Input.insertText', { text: '日本' });
  await compose('´');
  await keyboard.send('Input.insertText', { text: 'é' });
  await page.keyboard.press('x');
  expect(await sent(page)).toEqual(['text 日本', 'text é', 'x down', 'x up']);
});

test('what was copied elsewhere in the page arrives whole', async () => {
  const page = await openViews(view, { viewport: { width: 700, height: 400 } });
  const copied = '0123456789'.repeat(500);
  await page.evaluate((text) => {
    const line = Object.assign(document.createElement('p'), { textContent: text });
    line.style.cssText = 'position: fixed; top: 0; height: 20px; overflow: hidden';
    document.body.append(line);
    getSelection()?.selectAllChildren(line);
  }, copied);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+c');
  await page.mouse.click(150, 100);
  await sent(page);
  await page.keyboard.press('Control+v');
  const pieces = (await sent(page)).filter((piece) => piece.startsWith('text '));
  expect(pieces.map((piece) => piece.slice(5)).join('')).toBe(copied);
});

test('fingers tap, scroll and zoom, and a zoomed picture moves before the page does', async () => {
  const page = await openViews(view, phone);
  const fingers = await startFingers(page);
  const tap = async () => {
    await fingers.drag([[100, 100]]);
    return sent(page);
  };
  const click = (times: number) => [`down left 1 ×${times} at 300 300`, `up left 0 ×${times} at 300 300`];
  expect(await tap()).toEqual(click(1));
  fingers.wait(100);
  expect(await tap()).toEqual(click(2));
  fingers.wait(100);
  expect(await tap()).toEqual(click(1));

  await fingers.drag([[100, 100]], [[100, 95]], [[100, 80]]);
  expect(await sent(page)).toEqual(['wheel 0 60 at 300 300']);

  const [closed, open] = [
    [
      [150, 100],
      [250, 100],
    ],
    [
      [100, 100],
      [300, 100],
    ],
  ];
  await fingers.drag(closed!, open!);
  expect(await page.evaluate(() => played.scales)).toEqual([2]);
  await fingers.drag([[200, 100]], [[300, 100]], [[450, 100]]);
  // Half of the picture's width was out of sight on the left.
  expect(await sent(page)).toEqual(['wheel -75 0 at 300 150']);
  await fingers.drag(open!, closed!);
  expect(await page.evaluate(() => played.scales)).toEqual([2, 1]);
  expect(await tap()).toEqual(click(1));
});

test('as a touchpad, fingers move a cursor, drag with the button held and press the right one', async () => {
  const page = await openViews(view, phone);
  await page.evaluate(() => (played.props.value = { mode: 'pad' }));
  const fingers = await startFingers(page);
  await fingers.drag([[50, 500]]);
  expect(await sent(page)).toEqual(['down left 1 ×1 at 600 400', 'up left 0 ×1 at 600 400']);
  fingers.wait(100);
  await fingers.drag([[50, 500]], [[80, 500]], [[84, 500]]);
  expect(await sent(page)).toEqual(['down left 1 ×1 at 600 400', 'move 1 at 612 400', 'up left 0 ×1 at 612 400']);
  await fingers.drag([
    [50, 500],
    [150, 500],
  ]);
  expect(await sent(page)).toEqual(['down right 2 ×1 at 612 400', 'up right 0 ×1 at 612 400']);
  await fingers.drag(
    [
      [50, 500],
      [150, 500],
    ],
    [
      [50, 480],
      [150, 480],
    ],
  );
  expect(await sent(page)).toEqual(['wheel 0 60 at 612 400']);
});

test("a phone's keyboard writes into the page", async () => {
  const page = await openViews(view, phone);
  await page.evaluate(() => played.keys.current?.focus());
  await page.keyboard.insertText('né');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowLeft');
  const keys = ['Backspace', 'Enter', 'ArrowLeft'].flatMap((key) => [`${key} down`, `${key} up`]);
  expect(await sent(page)).toEqual(['text né', ...keys]);
  expect(await page.evaluate(() => played.keys.current?.value)).toBe('\u200b');
});
