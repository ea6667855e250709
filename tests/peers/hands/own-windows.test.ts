import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import x11 from 'x11';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { playHands } from './play-hands.ts';

const refused = { code: 'forbidden' };

test('no agent answers for the person in our own windows, by mouse, keys or element', async () => {
  const { start, hands, windowOf, element, act, quiet } = await playHands();
  const question = start('zenity', '--class=tamsel', '--question', '--title=Allow?', '--text=May I?');
  const window = await windowOf('Allow?');
  await quiet();
  const yes = await element(window, ({ name }) => name === 'Yes');
  const [x = 0, y = 0] = yes.rect ?? [];

  await expect(hands.call('click', { x: x + 5, y: y + 5 })).rejects.toMatchObject(refused);
  await expect(hands.call('key', { vks: [13] })).rejects.toMatchObject(refused);
  await expect(hands.call('type', { text: '\n' })).rejects.toMatchObject(refused);
  await expect(act(window, yes, 'click')).rejects.toMatchObject(refused);
  await expect(act(window, yes, 'invoke')).rejects.toMatchObject(refused);
  await expect(act(window, yes, 'focus')).rejects.toMatchObject(refused);
  await expect(hands.call('act', { hwnd: window, action: 'window_close' })).rejects.toMatchObject(refused);
  await expect(hands.call('focus_window', { hwnd: window })).rejects.toMatchObject(refused);
  expect(question.exitCode).toBeNull();
});

test('a window of ours that slides under the pointer gets no press', async () => {
  const { env, hands, quiet } = await playHands();
  await quiet();
  const desk = await Desk.connect(env.DISPLAY ?? '');
  onTestFinished(() => desk.close());
  const window = desk.client.AllocID();
  const eventMask = x11.eventMask.ButtonPress;
  desk.do('CreateWindow', window, desk.root, 200, 200, 200, 200, 0, 0, 0, 0, { overrideRedirect: true, eventMask });
  await desk.setProperty(window, 'WM_CLASS', 'STRING', 'tamsel\0Tamsel\0');
  let hits = 0;
  desk.onEvent(({ name }) => void (hits += Number(name === 'ButtonPress')));
  let slides = true;
  const sliding = (async () => {
    for (let up = 0; slides; up ^= 1) {
      desk.do(up ? 'UnmapWindow' : 'MapWindow', window);
      await desk.settled();
      await pause(Math.random() * 5);
    }
  })();

  const presses = { let: 0, refused: 0 };
  for (let round = 0; round < 150; round++) {
    const press = hands.call('path', { steps: [300, 300, 0], end: 'click', pressMs: 1 });
    await press.then(
      () => presses.let++,
      () => presses.refused++,
    );
  }
  slides = false;
  await sliding;
  await desk.settled();
  expect(hits).toBe(0);
  expect([presses.let > 5, presses.refused > 5]).toEqual([true, true]);
});
