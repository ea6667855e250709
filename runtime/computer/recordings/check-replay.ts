import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { findPressed, fitStrokes } from './fit-strokes.ts';
import { findLayoutShift } from './layout-shift.ts';
import {
  type Edges,
  longestReplayMs,
  type ReplayStroke,
  type ScreenElement,
  type ScreenNow,
  type StoredRecording,
} from './recording.ts';
import { replayDuration } from './replay-times.ts';
import { clickableBoxes, enoughOf, isSameScreenSize, labelsReadable, orientation, pixels } from './screen-layout.ts';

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
  if (found.matched < enoughOf(fingerprint)) {
    return refuse(
      'layout',
      `The screen does not look like it did at record time (${found.matched} of ${wanted} buttons are where they were, also allowing for a small shift). Bring up the screen the description names, then call again.`,
    );
  }
  const pressed: ScreenElement[] = [];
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

function sizeProblem({ surface, screen }: StoredRecording, now: ScreenNow): string | undefined {
  const isTurned = screen.rotation !== undefined && now.rotation !== undefined && screen.rotation !== now.rotation;
  if (isSameScreenSize(screen, now) && !isTurned) return undefined;
  const isPhone = surface === 'android';
  const [was, is] = [orientation(screen), orientation(now)];
  const turned = isPhone ? 'Turn the phone back' : 'Bring the window back to its size';
  const resized = isPhone ? 'The display size changed' : 'Resize the window to the recorded size';
  return `The ${isPhone ? 'phone' : 'window'} is ${now.w}×${now.h} ${is} now; it was recorded at ${screen.w}×${screen.h} ${was}. ${was === is ? resized : turned}, or ask the person to record it again.`;
}

function isEqualBox(recorded: Edges, now: Edges | undefined): boolean {
  return now === undefined || recorded.every((value, index) => Math.round(value) === Math.round(now[index] ?? NaN));
}

function isSameText(one = '', other = ''): boolean {
  return oneLine(one).toLowerCase() === oneLine(other).toLowerCase();
}
