import { boxTolerance, isSameBox, type Shift } from './layout-shift.ts';
import type { ReplayStroke, ScreenElement, ScreenNow, StoredRecording } from './recording.ts';
import { replayTimes } from './replay-times.ts';
import { pixels } from './screen-layout.ts';

/** The node that is the pressed element now: the nearest of its kind and size, whatever it is called. */
export function findPressed(
  { b, cls, id }: ScreenElement,
  { screen }: StoredRecording,
  now: ScreenNow,
  shift: Shift,
): ScreenElement | undefined {
  const [box] = pixels([b], screen);
  if (!box) return undefined;
  const tolerance = boxTolerance(screen.w, screen.h);
  const distance = (node: ScreenElement) => Math.hypot(node.b[0] - box[0] - shift.dx, node.b[1] - box[1] - shift.dy);
  const alike = now.nodes.filter(
    (node) => (!cls || node.cls === cls) && (!id || node.id === id) && isSameBox(box, node.b, shift, tolerance),
  );
  return alike.reduce<ScreenElement | undefined>(
    (best, node) => (best && distance(best) <= distance(node) ? best : node),
    undefined,
  );
}

/** A point on an element stays at its place within it; any other moves with the layout. */
export function fitStrokes(
  { strokes, elements, screen }: StoredRecording,
  pressed: readonly ScreenElement[],
  { dx, dy }: Shift,
): ReplayStroke[] {
  const times = replayTimes(strokes);
  return strokes.map(({ d, p }, index) => ({
    t: times[index] ?? 0,
    d,
    points: p.map(([left, top, , at]) => {
      // The right and the bottom edge belong to the last pixel.
      const [x, y] = [Math.min(left * screen.w, screen.w - 1), Math.min(top * screen.h, screen.h - 1)];
      const [was, is] = [elements[at]?.b, pressed[at]?.b];
      if (!was || !is) return { x: Math.round(x + dx), y: Math.round(y + dy) };
      return {
        x: scaled(x, [was[0] * screen.w, was[2] * screen.w], [is[0], is[2]]),
        y: scaled(y, [was[1] * screen.h, was[3] * screen.h], [is[1], is[3]]),
      };
    }),
  }));
}

type Span = [from: number, to: number];

function scaled(value: number, was: Span, is: Span): number {
  return Math.round(is[0] + ((value - was[0]) * (is[1] - is[0])) / (was[1] - was[0]));
}
