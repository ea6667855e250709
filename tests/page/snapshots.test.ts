import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Snapshots } from '../../app/ui/voice/snapshots/snapshots.test-support.ts';
import { launchRuntime } from '../support/runtime.ts';
import { openPage } from './browser.ts';
import { runBeside } from './run-beside.ts';

declare const snapshots: Snapshots;
declare function paint(colour: string): void;

async function openCallPage() {
  const runtime = await launchRuntime();
  const page = await openPage(runtime, { route: '/chats' });
  await runBeside(page, 'voice/snapshots/snapshots.test-support.ts');
  return { runtime, page };
}

/** Resolves once its first picture is there. */
async function showCamera(page: Page) {
  await page.evaluate(() => snapshots.toggleShare('c', 'camera'));
  await expect.poll(() => page.evaluate(() => snapshots.lookFrames('c', 1))).toHaveLength(1);
}

/** The screen is this canvas, which a test paints. */
function standInScreen() {
  const screen = Object.assign(document.createElement('canvas'), { width: 4000, height: 3000 });
  const pen = screen.getContext('2d')!;
  let colour = 'black';
  setInterval(() => {
    pen.fillStyle = colour;
    pen.fillRect(0, 0, 4000, 3000);
  }, 50);
  navigator.mediaDevices.getDisplayMedia = async () => screen.captureStream();
  Object.assign(globalThis, { paint: (wanted: string) => (colour = wanted) });
}

test('a line takes a picture along when it shows something new, and a marked part once', async () => {
  const { runtime, page } = await openCallPage();
  const shown = (chat = 'c') => page.evaluate((id) => snapshots.shownFrames(id), chat);
  const cut = (...corners: Parameters<Snapshots['cut']>) =>
    page.evaluate((points) => void snapshots.cut(...points), corners);
  await showCamera(page);
  expect(await shown('another')).toEqual([]);
  const [camera] = await shown();
  expect(camera).toMatchObject({ name: 'Camera.jpg', mime: 'image/jpeg', width: 1280, height: 720 });
  expect(await runtime.call('files.get', { id: String(camera?.fileId) })).toMatchObject({ name: 'Camera.jpg' });

  await page.evaluate(standInScreen);
  await page.evaluate(() => snapshots.toggleShare('c', 'screen'));
  await expect.poll(() => shown()).toMatchObject([{ name: 'Screen.jpg', width: 1280, height: 960 }]);
  await cut({ x: 0.5, y: 0.5 }, { x: 0.52, y: 1 });
  expect(await shown()).toEqual([]);
  await cut({ x: 1.5, y: 0.5 }, { x: 0.5, y: 0.4 });
  expect(await shown()).toMatchObject([{ name: 'Cut-out.jpg', width: 1280, height: 192 }]);
  expect(await shown()).toMatchObject([{ name: 'Screen.jpg' }]);
  await page.evaluate(() => paint('white'));
  await expect.poll(() => shown()).toMatchObject([{ name: 'Screen.jpg' }]);
});

test('an agent sees a few pictures, until the person stops showing them', async () => {
  const { page } = await openCallPage();
  await showCamera(page);
  const [first, second] = await page.evaluate(() => snapshots.lookFrames('c', 2));
  expect(second).toMatchObject({ mime: 'image/jpeg', width: 1280, height: 720 });
  expect(second!.at - first!.at).toBeGreaterThan(900);
  const [looks, state] = await page.evaluate(async () => {
    const looking = snapshots.lookFrames('c', 8);
    const track = snapshots.track();
    setTimeout(() => snapshots.toggleShare('c', 'camera'), 500);
    return [(await looking).length, track?.readyState];
  });
  expect([looks, state]).toEqual([1, 'ended']);
});

test('in the app’s window, agents get a shared screen in Secure mode as in any other picture of it, or not at all', async () => {
  const runtime = await launchRuntime();
  const page = await openPage(runtime, { route: '/chats' });
  await page.evaluate(standInScreen);
  await page.evaluate(() => Object.assign(globalThis, { ostrel: { connect: () => {}, platform: 'linux' } }));
  await runBeside(page, 'voice/snapshots/snapshots.test-support.ts');
  await page.evaluate(() => snapshots.toggleShare('c', 'screen'));
  const looks = () => page.evaluate(() => snapshots.lookFrames('c', 1));
  expect(await looks()).toHaveLength(0);

  await page.evaluate(() => {
    const covered = Object.assign(document.createElement('canvas'), { width: 640, height: 400 }).toDataURL();
    const answer = { dataUrl: covered, width: 640, height: 400, at: 1, closed: ['bank'] };
    snapshots.rpc.call = (async (method: string, { forAgents }: { forAgents?: boolean }) =>
      method === 'computer.preview' && forAgents ? answer : undefined) as typeof snapshots.rpc.call;
  });
  expect(await looks()).toMatchObject([{ width: 640, height: 400, closed: ['bank'] }]);
});

test('a camera that comes after the person changed their mind is closed again', async () => {
  const { page } = await openCallPage();
  const states = await page.evaluate(async () => {
    const opened: MediaStream[] = [];
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wish) => {
      const stream = await open(wish);
      opened.push(stream);
      return stream;
    };
    await Promise.all([snapshots.toggleShare('c', 'camera'), snapshots.toggleShare('c', 'camera')]);
    return [snapshots.shown(), ...opened.map((stream) => stream.getTracks()[0]?.readyState)];
  });
  expect(states).toEqual([undefined, 'ended']);
});
