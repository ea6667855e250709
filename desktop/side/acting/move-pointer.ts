import { arrivalPause, motionSeed, planMotion, pointerPace, pressMs } from '../../../common/pointer/plan-motion.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { touchedBy } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import type { PressPlace } from './element-place.ts';
import type { Hand } from './hand.ts';
import type { PointerAction } from './step-context.ts';

const betweenClicksMs = 60;
const anotherPage =
  'After the first click another page stood there, so the second did not follow. Take a new snapshot.';

/** Takes the agent's own pointer there, which the person's mouse does not feel. */
export async function movePointer(
  hand: Hand,
  { point, size }: PressPlace,
  action: PointerAction,
  ref?: string,
): Promise<void> {
  const { tab } = hand;
  const { worker, motion, pace, moved } = hand.context;
  const { width, height } = await hand.until(hand.view);
  const from = tab.cursors.get(worker) ?? { x: 0.62 * width, y: 0.58 * height };
  const path = planMotion(from, point, {
    style: motion,
    targetSize: size,
    seed: motionSeed(from, point),
    pace: motion === 'human' ? pointerPace('side-browser', pace) : undefined,
  });
  moved(path, action, ref);
  await hand.follow(path, (at) => {
    hand.arrived = hand.mouse('mouseMoved', at).catch(() => {});
    tab.cursors.set(worker, at);
  });
}

interface Press {
  button: 'left' | 'right';
  count: number;
}

export const click: Press = { button: 'left', count: 1 };

export async function restBefore(hand: Hand, point: Point): Promise<void> {
  await hand.rest(arrivalPause(hand.context.motion, motionSeed(undefined, point)));
}

export async function pressAt(hand: Hand, point: Point, { button, count }: Press): Promise<void> {
  const { motion } = hand.context;
  const answers: Promise<unknown>[] = [];
  const first = count > 1 ? await pageAt(hand, point) : '';
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    if (clickCount > 1 && motion !== 'instant') await hand.rest(betweenClicksMs);
    // The first click may have had the page ask something.
    if (clickCount > 1 && hand.tab.dialog) break;
    if (clickCount > 1 && (await pageAt(hand, point)) !== first) throw new SideError(anotherPage);
    answers.push(hand.mouse('mousePressed', point, { button, buttons: button === 'left' ? 1 : 2, clickCount }));
    hand.isDone = clickCount === count;
    try {
      await hand.rest(pressMs(motion, motionSeed(undefined, point)));
    } finally {
      answers.push(hand.mouse('mouseReleased', point, { button, clickCount }));
    }
  }
  await hand.until(Promise.all(answers));
}

/** The document that a press there reaches, which may be another site's. */
async function pageAt(hand: Hand, point: Point): Promise<string> {
  const { tab, context } = hand;
  const touched = await hand.until(touchedBy(tab.cdp, { point }, context.group));
  return [tab.doc, touched?.session.name, touched?.frame].join();
}
