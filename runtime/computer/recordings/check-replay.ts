import { oneLine } from '../../../common/text/cut-text.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { boxTolerance, findLayoutShift, isSameBox, type Shift } from './layout-shift.ts';
import {
  type Edges,
  longestReplayMs,
  type ReplayStroke,
  type ScreenElement,
  type ScreenNow,
  type StoredRecording,
} from './recording.ts';
import { replayDuration, replayTimes } from './replay-times.ts';

type Problem =
  'size' | 'locked' | 'app' | 'long' | 'unreadable' | 'layout' | 'missing' | 'shuffled' | 'title' | 'outside';

export type ReplayCheck =
  | { ok: false; code: Problem; reason: string }
  | {
      ok: true;
      strokes: ReplayStroke[];
      /** The points were moved with their elements. */
      moved: boolean;
      /** There was a layout to compare with. */
      layoutChecked: boolean;
      labelsChecked: boolean;
    };

type Found = ScreenElement | undefined;

const sizeTolerance = 2;
const enoughMatches = 0.8;

/** Whether the device shows the very screen of the recording, and where its strokes go there. Nothing is touched. */
export function checkReplay(recording: StoredRecording, now: ScreenNow): ReplayCheck {
  const { screen, fingerprint, elements, strokes } = recording;
  const isPhone = recording.surface === 'android';
  const thing = isPhone ? 'phone' : 'window';
  const refuse = (code: Problem, reason: string): ReplayCheck => ({ ok: false, code, reason });

  const sized = sizeProblem(recording, now);
  if (sized) return refuse('size', sized);
  if (isPhone && recording.locked && now.locked === false) {
    return refuse('locked', 'It was recorded on the lock screen, and the phone is unlocked now.');
  }
  if (isPhone && !recording.locked && now.locked) {
    return refuse('locked', 'The phone is locked, and this was recorded in an app.');
  }
  if (now.app && now.app !== recording.app) {
    const front = firstChars(now.app, 80);
    return refuse(
      'app',
      `Another app is in front (${front}); it was recorded in ${recording.app}. Bring up the screen the description names.`,
    );
  }
  if (replayDuration(strokes) > longestReplayMs) {
    return refuse(
      'long',
      'Entering this recording would take longer than 15 s. Ask the person to record it again, a little quicker.',
    );
  }
  const layoutChecked = fingerprint.length > 0 || elements.length > 0;
  if (layoutChecked && (!now.readable || now.nodes.length === 0)) {
    return refuse(
      'unreadable',
      `The ${thing} gives no readable layout now (it did at record time), so I cannot check that the buttons are where they were.`,
    );
  }

  const found = findLayoutShift(pixels(fingerprint, screen), clickableBoxes(now), screen);
  const wanted = fingerprint.length;
  if (found.matched < Math.ceil(enoughMatches * wanted)) {
    return refuse(
      'layout',
      `The screen does not look like it did at record time (${found.matched} of ${wanted} buttons are where they were, also allowing for a small shift). Bring up the screen the description names, then call again.`,
    );
  }
  const pressed: Found[] = [];
  for (const element of elements) {
    const node = findPressed(element, recording, now, found);
    if (!node) {
      return refuse(
        'missing',
        'An element this recording pressed is not where it was (or is gone). This is not the recorded screen, or its layout changed.',
      );
    }
    if (element.label && !isSameText(node.label, element.label)) {
      return refuse(
        'shuffled',
        'The buttons carry other labels than at record time – a keypad that shuffles its keys, or a different screen. The recording cannot be entered here.',
      );
    }
    pressed.push(node);
  }
  if (!isPhone && recording.title && pressed.length === 0 && !isSameText(now.title, recording.title)) {
    return refuse(
      'title',
      "The window's title is not the one at record time (another page or account?), and no pressed button could be checked in its layout. Bring up the recorded window, then call again.",
    );
  }

  const fitted = fitStrokes(recording, pressed, found);
  const isOutside = fitted.some(({ points }) =>
    points.some(({ x, y }) => x < 0 || y < 0 || x >= screen.w || y >= screen.h),
  );
  if (isOutside) {
    return refuse('outside', 'After the layout shift a point would leave the screen. This is not the recorded layout.');
  }
  const boxes = pixels(
    elements.map(({ b }) => b),
    screen,
  );
  const moved = found.dx !== 0 || found.dy !== 0 || boxes.some((box, index) => !isEqualBox(box, pressed[index]?.b));
  return { ok: true, strokes: fitted, moved, layoutChecked, labelsChecked: labelsReadable(recording) };
}

/** Whether the screen is another one since the strokes were entered. */
export function screenAfterReplay(
  { fingerprint, screen }: StoredRecording,
  before: ScreenNow,
  after: ScreenNow,
): 'same' | 'changed' {
  const said = (differs: boolean) => (differs ? 'changed' : 'same');
  if (before.app !== after.app || before.locked !== after.locked || !isSameScreenSize(before, after)) return 'changed';
  if (!after.readable) return said(before.readable);
  if (fingerprint.length > 0) {
    const { matched } = findLayoutShift(pixels(fingerprint, screen), clickableBoxes(after), screen);
    return said(matched < Math.ceil(enoughMatches * fingerprint.length));
  }
  const layout = (now: ScreenNow) =>
    clickableBoxes(now)
      .map((box) => box.map(Math.round).join())
      .sort()
      .join(';');
  return said(layout(before) !== layout(after));
}

/** Only then would a keypad that shuffles its keys be noticed. */
export function labelsReadable({ strokes, elements }: Pick<StoredRecording, 'strokes' | 'elements'>): boolean {
  const isLabelled = (point?: number[]) => !!elements[point?.[3] ?? -1]?.label;
  return strokes.length > 0 && strokes.every(({ p }) => isLabelled(p[0]) && isLabelled(p.at(-1)));
}

export function orientation({ w, h }: { w: number; h: number }): 'landscape' | 'portrait' {
  return w > h ? 'landscape' : 'portrait';
}

function sizeProblem({ surface, screen }: StoredRecording, now: ScreenNow): string | undefined {
  const isTurned = screen.rotation !== undefined && now.rotation !== undefined && screen.rotation !== now.rotation;
  if (isSameScreenSize(screen, now) && !isTurned) return undefined;
  const isPhone = surface === 'android';
  const [was, is] = [orientation(screen), orientation(now)];
  const turned = isPhone ? 'Turn the phone back' : 'Bring the window back to its size';
  const resized = isPhone ? 'The display size changed' : 'Resize the window to the recorded size';
  return `The ${isPhone ? 'phone' : 'window'} is ${now.w}×${now.h} ${is} now; it was recorded at ${screen.w}×${screen.h} ${was}. ${was === is ? resized : turned}, or ask the person to record it again.`;
}

function isSameScreenSize(one: { w: number; h: number }, other: { w: number; h: number }): boolean {
  return Math.abs(one.w - other.w) <= sizeTolerance && Math.abs(one.h - other.h) <= sizeTolerance;
}

/** The node that is the pressed element now: the nearest of its kind and size, whatever it is called. */
function findPressed({ b, cls, id }: ScreenElement, { screen }: StoredRecording, now: ScreenNow, shift: Shift): Found {
  const [box] = pixels([b], screen);
  if (!box) return undefined;
  const tolerance = boxTolerance(screen.w, screen.h);
  const distance = (node: ScreenElement) => Math.hypot(node.b[0] - box[0] - shift.dx, node.b[1] - box[1] - shift.dy);
  const alike = now.nodes.filter(
    (node) => (!cls || node.cls === cls) && (!id || node.id === id) && isSameBox(box, node.b, shift, tolerance),
  );
  return alike.reduce<Found>((best, node) => (best && distance(best) <= distance(node) ? best : node), undefined);
}

/** A point on an element stays at its place within it; any other moves with the layout. */
function fitStrokes({ strokes, elements, screen }: StoredRecording, pressed: Found[], shift: Shift): ReplayStroke[] {
  const times = replayTimes(strokes);
  return strokes.map(({ d, p }, index) => ({
    t: times[index] ?? 0,
    d,
    points: p.map(([left, top, , element]) => {
      // The right and the bottom edge belong to the last pixel.
      const [x, y] = [Math.min(left * screen.w, screen.w - 1), Math.min(top * screen.h, screen.h - 1)];
      const [was] = pixels(elements[element] ? [elements[element].b] : [], screen);
      const is = pressed[element]?.b;
      if (!was || !is) return { x: Math.round(x + shift.dx), y: Math.round(y + shift.dy) };
      const within = (at: number, from: 0 | 1) =>
        Math.round(is[from] + ((at - was[from]) * (is[from + 2]! - is[from])) / (was[from + 2]! - was[from]));
      return { x: within(x, 0), y: within(y, 1) };
    }),
  }));
}

function clickableBoxes({ nodes }: ScreenNow): Edges[] {
  return nodes.flatMap(({ clickable, b }) => (clickable ? [b] : []));
}

function pixels(boxes: readonly Edges[], { w, h }: { w: number; h: number }): Edges[] {
  return boxes.map(([left, top, right, bottom]) => [left * w, top * h, right * w, bottom * h]);
}

function isEqualBox(recorded: Edges, now: Edges | undefined): boolean {
  return now === undefined || recorded.every((value, index) => Math.round(value) === Math.round(now[index] ?? NaN));
}

function isSameText(one = '', other = ''): boolean {
  return oneLine(one).toLowerCase() === oneLine(other).toLowerCase();
}
