import type { SideStep } from '../../../common/browser/side-request.ts';
import { errorText } from '../../../common/errors.ts';
import { planDrag } from '../../../common/pointer/plan-drag.ts';
import { arrivalPause, motionSeed, planMotion, pointerPace } from '../../../common/pointer/plan-motion.ts';
import type { Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { SideError } from '../session/side-error.ts';
import { notVisible, pagePoint, seenPlace } from './aim.ts';
import { asAgreed } from './as-agreed.ts';
import { openDialogText } from './dialog-text.ts';
import { measure, type PressPlace } from './element-place.ts';
import { type Hand, PageAsks } from './hand.ts';
import { movePointer } from './move-pointer.ts';

const onTheWay =
  'The person used this tab on the way to the drag start, so nothing was pressed – wait a moment, then try again.';
const beforeDropMs = 100;

export async function drag(hand: Hand, step: SideStep): Promise<void> {
  const { from, to } = await endsOf(hand, step);
  const path = dragPath(hand, from.point, to);
  try {
    await movePointer(hand, from, 'drag', step.ref);
    await hand.rest(arrivalPause(hand.context.motion, motionSeed(from.point, to.point)));
  } catch (error) {
    throw isPersons(error) ? new SideError(onTheWay, { personActive: true }) : error;
  }
  await asAgreed(hand, step, { point: from.point }, () => dragAlong(hand, from.point, path, step.ref));
}

async function dragAlong(hand: Hand, from: Point, path: TimedPoint[], ref?: string): Promise<void> {
  const { tab } = hand;
  const { worker, moved } = hand.context;
  let at = from;
  const goTo = (point: Point) => {
    hand.mouse('mouseMoved', point, { button: 'left', buttons: 1 });
    at = point;
    tab.cursors.set(worker, at);
  };
  const letGo = () => hand.until(hand.mouse('mouseReleased', at, { button: 'left', clickCount: 1 }));
  hand.mouse('mousePressed', from, { button: 'left', buttons: 1, clickCount: 1 });
  try {
    moved(path, 'drag', ref);
    await hand.follow(path, goTo);
    await hand.rest(beforeDropMs);
  } catch (error) {
    const hasLetGo = await letGo().then(
      () => true,
      (failure: unknown) => failure instanceof PageAsks,
    );
    throw brokenOff(hand, error, { at, hasMoved: at !== from, hasArrived: at === path.at(-1), hasLetGo });
  }
  hand.isDone = true;
  await letGo().catch((error: unknown) => {
    if (error instanceof PageAsks) throw error;
    throw brokenOff(hand, error, { at, hasMoved: true, hasArrived: true, hasLetGo: false });
  });
}

interface End {
  at: Point;
  hasMoved: boolean;
  hasArrived: boolean;
  hasLetGo: boolean;
}

function brokenOff({ tab }: Hand, error: unknown, { at, hasMoved, hasArrived, hasLetGo }: End): SideError {
  const isPerson = isPersons(error);
  const lead = isPerson ? 'The person used this tab during the drag' : 'The drag broke off';
  const place = `${Math.round(at.x)},${Math.round(at.y)}`;
  const early = hasArrived ? '' : 'early ';
  const outcome = !hasLetGo
    ? ` and letting go at ${place} failed – the button may still be down.`
    : hasMoved
      ? `, so it was let go ${early}at ${place} – something may have been dropped there.`
      : `, so it was let go where it was pressed (${place}) – the page may have taken it as a click.`;
  const reason = error instanceof PageAsks && tab.dialog ? openDialogText(tab.dialog) : errorText(error);
  const why = isPerson ? '' : ` (${firstChars(reason, 60)})`;
  return new SideError(`${lead}${outcome} Take a snapshot first.${why}`, { personActive: isPerson });
}

function isPersons(error: unknown): boolean {
  return error instanceof SideError && error.personActive;
}

function dragPath({ context: { motion, pace } }: Hand, from: Point, { point: to, size }: PressPlace): TimedPoint[] {
  const seed = motionSeed(from, to);
  if (motion === 'human')
    return planDrag(from, to, { seed, pace: pointerPace('side-browser', pace), targetSize: Math.max(4, size) });
  return planMotion(from, to, { style: 'glide', seed, targetSize: size });
}

/** Both as they lie on the page at the same time: to show one may scroll the other away. */
async function endsOf(
  hand: Hand,
  { ref, x, y, toRef, toX, toY }: SideStep,
): Promise<{ from: PressPlace; to: PressPlace }> {
  const offset = x === undefined || y === undefined ? undefined : { x, y };
  const source = ref === undefined ? undefined : await hand.until(hand.element(ref));
  const goal = toRef === undefined ? undefined : await hand.until(hand.element(toRef));
  const given = async (point: Point, what: string) => {
    const place = { point: await pagePoint(hand, point, what), size: 24 };
    await hand.picturedPoint(place.point);
    return place;
  };
  // To show one end may scroll what lies at a given point away.
  const [shown] = source && goal ? [] : [source ?? goal];
  const before = shown && (await hand.until(measure(hand, shown)));
  const to = goal ? await seenPlace(hand, goal) : await given({ x: toX ?? 0, y: toY ?? 0 }, 'end point');
  const from = source ? await seenPlace(hand, source, offset) : await given(offset ?? { x: 0, y: 0 }, 'start point');
  if (shown) {
    const { point } = (await hand.until(measure(hand, shown))) ?? notVisible(shown.ref);
    if (before && Math.hypot(point.x - before.point.x, point.y - before.point.y) < 1) return { from, to };
    throw new SideError(
      `${shown.ref} was not in view: the page has scrolled to it, and something else may lie at the point now. Nothing was pressed – look again, then drag.`,
    );
  }
  if (!source || !goal) return { from, to };
  const still = await hand.until(measure(hand, goal));
  const { width, height } = await hand.until(hand.view);
  const isShown = still && still.point.x >= 0 && still.point.y >= 0 && still.point.x < width && still.point.y < height;
  if (isShown) return { from, to: still };
  throw new SideError(
    `${ref} and ${toRef} don't show at the same time, so nothing was pressed – scroll until both do.`,
  );
}
