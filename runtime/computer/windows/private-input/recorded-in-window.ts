import type { Box } from '../../../../common/desktop/hands.ts';
import { OstrelError } from '../../../../common/errors.ts';
import type { RecordedBox } from '../../../security/secrets/input-recording.ts';
import type { RawRecording } from '../../recordings/make-recording.ts';
import type { ScreenNow } from '../../recordings/screen-layout.ts';
import type { RecorderAnswer } from './run-recorder.ts';

/** Boxes that moved by less count as the same. */
const gridPixels = 4;

/** What the person did, counted from the window's corner, with the elements that they pressed. */
export function recordedInWindow(
  { strokes }: RecorderAnswer,
  [left, top, width, height]: Box,
  before: ScreenNow,
  after: ScreenNow | undefined,
): RawRecording {
  const clickable = before.nodes.filter((node) => node.clickable);
  const pressed: typeof clickable = [];
  const inWindow = strokes.map(({ t, d, p }) => ({
    t,
    d,
    p: p.map(([givenX, givenY, at]) => {
      const [x, y] = [Number(givenX) - left, Number(givenY) - top];
      if (x < 0 || y < 0 || x >= width || y >= height) throw outsideError();
      const node = clickable
        .filter(({ b }) => b[0] <= x && x < b[2] && b[1] <= y && y < b[3])
        .reduce<(typeof clickable)[number] | undefined>(
          (best, one) => (best && area(best.b) <= area(one.b) ? best : one),
          undefined,
        );
      if (node && !pressed.includes(node)) pressed.push(node);
      return [x, y, at, node ? pressed.indexOf(node) : -1];
    }),
  }));
  const { app = 'unknown', title } = before;
  return {
    screen: { w: width, h: height },
    app,
    ...(title && { title }),
    strokes: inWindow,
    elements: pressed.map(({ clickable: _, ...element }) => element),
    clickables: clickable.map(({ b }) => b),
    changed: after === undefined || after.app !== app || placesOf(after) !== placesOf(before),
  };
}

function area([left, top, right, bottom]: RecordedBox): number {
  return (right - left) * (bottom - top);
}

function placesOf({ nodes }: ScreenNow): string {
  const places = nodes.flatMap(({ clickable, b }) =>
    clickable ? b.map((edge) => Math.round(edge / gridPixels)).join() : [],
  );
  return places.sort().join(';');
}

function outsideError(): OstrelError {
  return new OstrelError(
    'conflict',
    'A click or drag went outside the window, so nothing was stored (a replay could not follow it there). I ask the person to record it again, inside the window.',
  );
}
