import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import type { XEvent } from 'x11';
import type { PathArgs } from '../../../common/desktop/hands.ts';
import type { Extension } from '../../../desktop/platform/linux/services/screen/ask-extension.ts';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { findChromium } from '../../../scripts/find-chromium.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playHands } from './play-hands.ts';

const [rawButtonRelease, rawMotion] = [16, 17];

/** A screen within a screen: what is played on the outer one comes from a real mouse on the inner one. */
async function playPerson() {
  let outer = '';
  const played = await playHands(async ({ env, start }) => {
    outer = env.DISPLAY ?? '';
    const inner = start('Xephyr', '-displayfd', '1', '-screen', '1000x700', '-nolisten', 'tcp');
    const number = await new Promise((done) => createInterface(inner.stdout as Readable).once('line', done));
    env.DISPLAY = `:${number}`;
  });
  const desk = await Desk.connect(played.env.DISPLAY ?? '');
  onTestFinished(() => desk.close());
  const person = (...does: string[]) => played.run('env', `DISPLAY=${outer}`, 'xdotool', ...does);
  const touch = () => person('mousemove_relative', '--', '3', '2');
  /** Of all devices together. */
  const held = async () => {
    const [{ keyMask }, keys] = await Promise.all([
      desk.ask<{ keyMask: number }>('QueryPointer', desk.root),
      desk.ask<Buffer>('QueryKeymap'),
    ]);
    return [keyMask, keys.filter((byte) => byte > 0).length];
  };
  return { ...played, desk, person, touch, held };
}

const longDrag: PathArgs = {
  steps: [200, 200, 0],
  end: 'drag',
  drag: [...Array(500).keys()].flatMap((at) => [200 + at, 300, at * 10]),
};

test('the person touches the mouse while an agent drags: within 50 ms nothing is held, and the agent waits', async () => {
  const { hands, desk, touch, held, quiet } = await playPerson();
  const input = await desk.ask<Extension>('require', 'xinput');
  input.XISelectEvents?.(desk.root, { deviceId: 1, mask: ['RawButtonRelease', 'RawMotion'] });
  let [touched, released] = [0, 0];
  let agents: number | undefined;
  desk.onEvent(({ evtype, sourceId, time }: XEvent) => {
    // The agent's own movements come first.
    if (evtype === rawMotion) agents ??= sourceId;
    if (evtype === rawMotion && sourceId !== agents) touched ||= time;
    if (evtype === rawButtonRelease && touched) released ||= time;
  });

  for (let round = 0; round < 3; round++) {
    await quiet();
    [touched, released] = [0, 0];
    const drag = hands.call('path', longDrag, { inputMs: 5000 });
    drag.catch(() => {});
    await expect.poll(held).toEqual([256, 0]);
    await touch();
    await expect(drag).rejects.toMatchObject({ code: 'conflict', details: { humanActive: true } });
    expect(await held()).toEqual([0, 0]);
    expect(touched).toBeGreaterThan(0);
    expect(released - touched).toBeLessThan(50);
  }
  await expect(hands.call('key', { vks: [65] })).rejects.toMatchObject({ details: { humanActive: true } });
});

test('a scroll that the person ends says how far it came', async () => {
  const { hands, touch, quiet } = await playPerson();
  await quiet();
  const wheel = [...Array(40).keys()].flatMap((at) => [at * 100, 0, 1]);
  const scroll = hands.call('path', { steps: [300, 300, 0], end: 'wheel', dx: 0, dy: 40, wheel }, { inputMs: 4000 });
  scroll.catch(() => {});
  await pause(600);
  await touch();
  const error = await scroll.catch(({ details }) => details);
  expect(error).toEqual({ humanActive: true, wheel: { turned: expect.any(Number), planned: 40 } });
  expect(error.wheel.turned).toBeGreaterThan(2);
  expect(error.wheel.turned).toBeLessThan(40);
});

test('whatever ends an agent’s drag, no button stays down', async () => {
  const { hands, held, quiet, pid } = await playPerson();
  await quiet();
  const stop = new AbortController();
  const stopped = hands.call('path', longDrag, { inputMs: 5000, signal: stop.signal });
  stopped.catch(() => {});
  await expect.poll(held).toEqual([256, 0]);
  stop.abort();
  await expect(stopped).rejects.toThrow('Stopped.');
  await expect.poll(held).toEqual([0, 0]);

  const killed = hands.call('path', longDrag, { inputMs: 5000 });
  killed.catch(() => {});
  await expect.poll(held).toEqual([256, 0]);
  process.kill(pid() ?? 0, 'SIGKILL');
  await expect(killed).rejects.toThrow('The computer-use helper stopped.');
  await expect.poll(held).toEqual([0, 0]);

  await quiet();
  void hands.call('path', longDrag, { inputMs: 5000 }).catch(() => {});
  await expect.poll(held).toEqual([256, 0]);
  await hands.dispose();
  expect(await held()).toEqual([0, 0]);
});

test.each(['is killed', 'ends', 'is stopped'])(
  'what an agent carries is dropped nowhere when its helper %s',
  async (how) => {
    const { hands, start, windowOf, element, quiet, pid, held } = await playPerson();
    const page = `<title>Desk</title><body ondragover="event.preventDefault()" ondrop="document.title = 'Dropped'">
    <button draggable="true" ondragstart="event.dataTransfer.setData('text/plain', 'x'); document.title = 'Carried'"
      ondragend="document.title += ' and let go'" style="font-size: 40px">Invoice</button>`;
    start(
      (await findChromium()) ?? '',
      '--no-sandbox',
      '--no-first-run',
      '--password-store=basic',
      '--force-renderer-accessibility',
      `--user-data-dir=${tempFolder()}`,
      `data:text/html,${encodeURIComponent(page)}`,
    );
    const { rect: [x, y, width, height] = [0, 0, 0, 0] } = await element(
      await windowOf('Desk'),
      ({ name }) => name === 'Invoice',
    );
    await quiet();
    const from: [number, number] = [x + width / 2, y + height / 2];
    const drag = [...Array(500).keys()].flatMap((at) => [from[0] + Math.min(200, at * 3), from[1] + 100, at * 10]);
    const path: PathArgs = { steps: [...from, 0], end: 'drag', drag };
    const carried = hands.call('path', path, { inputMs: 5000 });
    carried.catch(() => {});
    await windowOf('Carried');
    if (how === 'is killed') process.kill(pid() ?? 0, 'SIGKILL');
    else if (how === 'ends') await hands.dispose();
    else await hands.call('release', {});
    await carried.catch(() => {});
    await windowOf('Carried and let go');
    expect(await held()).toEqual([0, 0]);
  },
);

test('only a press of the person counts as one: no move of theirs, and nothing of an agent’s', async () => {
  const { hands, person, touch, quiet } = await playPerson();
  const presence = () => hands.call('presence', {});
  await touch();
  await quiet();
  await hands.call('click', { x: 500, y: 300 });
  await hands.call('key', { vks: [65] });
  await touch();
  await expect.poll(async () => (await presence()).idleMs).toBeLessThan(1000);
  expect((await presence()).pressedMs).toBeGreaterThan(60_000);
  for (const press of [
    ['click', '1'],
    ['key', 'a'],
  ]) {
    await pause(1000);
    await person(...press);
    await expect.poll(async () => (await presence()).pressedMs, { interval: 10 }).toBeLessThan(900);
  }
});
