import type { HandsButton, PathArgs } from '../../../common/desktop/hands.ts';
import type { Receiver } from '../screen/doorman.ts';
import type { Gesture } from './gesture.ts';
import type { Presses } from './presses.ts';

const buttons: Record<HandsButton, number> = { left: 1, middle: 2, right: 3 };
const wheelButtons = { up: 4, down: 5, left: 6, right: 7 };
const notchMs = 12;

export async function travel(presses: Presses, gesture: Gesture, steps: number[]): Promise<void> {
  const start = performance.now();
  for (let at = 0; at + 2 < steps.length; at += 3) {
    const [x = 0, y = 0, t = 0] = steps.slice(at, at + 3);
    await gesture.pause(start + t - performance.now());
    presses.inputs.move(Math.round(x), Math.round(y));
  }
}

export async function click(
  presses: Presses,
  gesture: Gesture,
  { button = 'left', count = 1, pressMs = 20, gapMs = 60, target }: PathArgs,
): Promise<Receiver> {
  const code = buttons[button];
  for (let press = 1; ; press++) {
    const receiver = await presses.wherePointerIs(gesture, () => presses.inputs.press('button', code), target);
    await gesture.pause(pressMs);
    presses.inputs.release('button', code);
    if (press >= count) return receiver;
    await gesture.pause(gapMs);
  }
}

export async function drag(
  presses: Presses,
  gesture: Gesture,
  { button = 'left', drag = [], downMs = 0, settleMs = 0, target }: PathArgs,
): Promise<Receiver> {
  await presses.keyboard.read();
  const code = buttons[button];
  const receiver = await presses.wherePointerIs(gesture, () => presses.inputs.press('button', code), target);
  presses.isDragging = true;
  await gesture.pause(downMs);
  await travel(presses, gesture, drag);
  await gesture.pause(settleMs);
  // What is dropped on a window is an input too.
  await presses.wherePointerIs(gesture, () => presses.inputs.release('button', code));
  presses.isDragging = false;
  return receiver;
}

export async function turnWheel(
  presses: Presses,
  gesture: Gesture,
  { dx = 0, dy = 0, wheel }: PathArgs,
): Promise<Receiver> {
  const planned = Math.abs(dx) + Math.abs(dy);
  gesture.wheel = { turned: 0, planned };
  const even = [...Array(planned).keys()].map((at) => [
    at * notchMs,
    at < Math.abs(dx) ? Math.sign(dx) : 0,
    at < Math.abs(dx) ? 0 : Math.sign(dy),
  ]);
  const entries = wheel ?? even.flat();
  const start = performance.now();
  let receiver: Receiver = { window: 0, pid: 0 };
  for (let at = 0; at + 2 < entries.length; at += 3) {
    const [t = 0, across = 0, down = 0] = entries.slice(at, at + 3);
    await gesture.pause(start + t - performance.now());
    const code = across
      ? across > 0
        ? wheelButtons.right
        : wheelButtons.left
      : down > 0
        ? wheelButtons.down
        : wheelButtons.up;
    const notches = Math.abs(across || down);
    receiver = await presses.wherePointerIs(gesture, () => {
      for (let notch = 0; notch < notches; notch++) {
        presses.inputs.press('button', code);
        presses.inputs.release('button', code);
      }
    });
    gesture.wheel.turned += notches;
  }
  return receiver;
}
