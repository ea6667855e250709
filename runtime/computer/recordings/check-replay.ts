import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import type { InputRecording, RecordedBox, RecordedElement } from '../../security/secrets/input-recording.ts';
import { longestReplayMs, type ReplayStroke, replayDuration, replayTimeline } from './replay-timeline.ts';
import { boxTolerance, findShift, inPixels, isAt, type ScreenNow, type Shift, sizeTolerance } from './screen-layout.ts';

type Refusal =
  ('size' | 'locked' | 'app' | 'long' | 'unreadable') | ('layout' | 'missing' | 'shuffled' | 'title' | 'outside');

export type ReplayCheck =
  { ok: false; code: Refusal; reason: string } | { ok: true; strokes: ReplayStroke[]; moved: boolean };

/** Whether the device shows the recorded screen, and where each stroke goes on it now. */
export function checkReplay(recording: InputRecording, now: ScreenNow): ReplayCheck {
  const { screen, elements, fingerprint, strokes } = recording;
  const [code, reason] = otherPlace(recording, now) ?? [];
  if (code && reason) return refused(code, reason);
  const surface = surfaceOf(recording);
  if (replayDuration(strokes) > longestReplayMs) {
    return refused(
      'long',
      'Entering this recording would take longer than 15 s. Ask the person to record it again, a little quicker.',
    );
  }
  const pressed = pressedElements(recording);
  if ((fingerprint.length > 0 || pressed.length > 0) && !(now.readable && now.nodes.length > 0)) {
    return refused(
      'unreadable',
      `The ${surface} gives no readable layout now (it did at record time), so I cannot check that the buttons are where they were.`,
    );
  }
  const shift = findShift(recording, now);
  if (!shift.isEnough) {
    return refused(
      'layout',
      `The screen does not look like it did at record time (${shift.matched} of ${fingerprint.length} buttons are where they were, also allowing for a small shift). Bring up the screen the description names, then call again.`,
    );
  }
  const found = new Map<number, RecordedBox>();
  for (const at of pressed) {
    const element = elements[at];
    const node = element && nearest(element, recording, now, shift);
    if (!node) {
      return refused(
        'missing',
        'An element this recording pressed is not where it was (or is gone). This is not the recorded screen, or its layout changed.',
      );
    }
    if (element.label && plain(element.label) !== plain(node.label)) {
      return refused(
        'shuffled',
        'The buttons carry other labels than at record time – a keypad that shuffles its keys, or a different screen. The recording cannot be entered here.',
      );
    }
    found.set(at, node.b);
  }
  const isOtherTitle =
    recording.surface === 'windows' && recording.title && plain(recording.title) !== plain(now.title);
  if (isOtherTitle && found.size === 0) {
    return refused(
      'title',
      "The window's title is not the one at record time (another page or account?), and no pressed button could be checked in its layout. Bring up the recorded window, then call again.",
    );
  }
  const starts = replayTimeline(strokes);
  const placed = strokes.map(({ d, p }, at) => {
    const points = p.map(([x, y, , element]) => {
      const [box, known] = [found.get(element), elements[element]];
      const point = { x: x * screen.w, y: y * screen.h };
      return box && known ? fitted(point, inPixels(known.b, screen), box) : moved(point, shift);
    });
    return {
      t: starts[at] ?? 0,
      d,
      points: points.map((point) => ({ x: Math.round(point.x), y: Math.round(point.y) })),
    };
  });
  const isInside = ({ x, y }: { x: number; y: number }) => x >= 0 && y >= 0 && x < now.w && y < now.h;
  if (!placed.every(({ points }) => points.every(isInside))) {
    return refused(
      'outside',
      'After the layout shift a point would leave the screen. This is not the recorded layout.',
    );
  }
  const hasMoved = [...found].some(([at, box]) => {
    const known = elements[at];
    return known && inPixels(known.b, screen).some((edge, side) => Math.abs(edge - (box[side] ?? 0)) >= 1);
  });
  return { ok: true, strokes: placed, moved: shift.dx !== 0 || shift.dy !== 0 || hasMoved };
}

/** Of a keypad whose keys cannot be read, nobody sees when it shuffles them. */
export function labelsReadable({ strokes, elements }: InputRecording): boolean {
  const ends = strokes.flatMap(({ p }) => [p[0], p.at(-1)]);
  return ends.length > 0 && ends.every((point) => Boolean(elements[point?.[3] ?? -1]?.label));
}

export function orientationOf({ w, h }: { w: number; h: number }): string {
  return w > h ? 'landscape' : 'portrait';
}

function otherPlace(recording: InputRecording, now: ScreenNow): [Refusal, string] | undefined {
  const { screen, app, locked, surface } = recording;
  const isPhone = surface === 'android';
  const isTurned = now.rotation !== undefined && screen.rotation !== undefined && now.rotation !== screen.rotation;
  if (isTurned || [now.w - screen.w, now.h - screen.h].some((by) => Math.abs(by) > sizeTolerance)) {
    const [was, is] = [orientationOf(screen), orientationOf(now)];
    const turn = isPhone ? 'Turn the phone back' : 'Bring the window back to its size';
    const resize = isPhone ? 'The display size changed' : 'Resize the window to the recorded size';
    return [
      'size',
      `The ${surfaceOf(recording)} is ${now.w}×${now.h} ${is} now; it was recorded at ${screen.w}×${screen.h} ${was}. ${was === is ? resize : turn}, or ask the person to record it again.`,
    ];
  }
  if (isPhone && locked && now.locked === false) {
    return ['locked', 'It was recorded on the lock screen, and the phone is unlocked now.'];
  }
  if (isPhone && !locked && now.locked) return ['locked', 'The phone is locked, and this was recorded in an app.'];
  if (!now.app || now.app === app) return undefined;
  return [
    'app',
    `Another app is in front (${firstChars(now.app, 80)}); it was recorded in ${app}. Bring up the screen the description names.`,
  ];
}

function pressedElements({ strokes, elements }: InputRecording): number[] {
  const pressed = new Set(strokes.flatMap(({ p }) => p.map(([, , , element]) => element)));
  return [...pressed].filter((at) => elements[at] !== undefined);
}

function nearest(element: RecordedElement, { screen }: InputRecording, now: ScreenNow, shift: Shift) {
  const box = inPixels(element.b, screen);
  const isSame = (mine?: string, its?: string) => !mine || mine === its;
  const away = ({ b }: RecordedElement) => Math.hypot(b[0] - box[0] - shift.dx, b[1] - box[1] - shift.dy);
  return now.nodes
    .filter(({ cls, id }) => isSame(element.cls, cls) && isSame(element.id, id))
    .filter(({ b }) => isAt(box, b, shift, boxTolerance(screen)))
    .sort((one, other) => away(one) - away(other))[0];
}

/** The same place within the element. */
function fitted({ x, y }: { x: number; y: number }, was: RecordedBox, is: RecordedBox) {
  const along = (value: number, low: 0 | 1, high: 2 | 3) =>
    is[low] + ((value - was[low]) * (is[high] - is[low])) / (was[high] - was[low]);
  return { x: along(x, 0, 2), y: along(y, 1, 3) };
}

function moved({ x, y }: { x: number; y: number }, { dx, dy }: Shift) {
  return { x: x + dx, y: y + dy };
}

function surfaceOf({ surface }: InputRecording): string {
  return surface === 'android' ? 'phone' : 'window';
}

function plain(text = ''): string {
  return oneLine(text).toLowerCase();
}

function refused(code: Refusal, reason: string): ReplayCheck {
  return { ok: false, code, reason };
}
