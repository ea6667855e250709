import { setTimeout as sleep } from 'node:timers/promises';
import { clamp } from '../../../../common/clamp.ts';
import type { Box, PathArgs, WindowRecord } from '../../../../common/desktop/hands.ts';
import { OstrelError } from '../../../../common/errors.ts';
import type { Point } from '../../../../common/pointer/timed-point.ts';
import type { ComputerActor } from '../../computer-actor.ts';
import type { ComputerUse } from '../../computer-use.ts';
import type { ReplayStroke } from '../../recordings/replay-timeline.ts';

const placeTolerance = 2;
const [approachSteps, approachMs] = [6, 90];
const longestStrokeMs = 10_000;
const longestWaitMs = 5000;
const slackMs = 500;

export function isSamePlace(one: Box | undefined, other: Box | undefined): boolean {
  return !!one && !!other && one.every((value, at) => Math.abs(value - (other[at] ?? NaN)) <= placeTolerance);
}

/** Plays strokes in the window they were recorded in. What fails before the first press says that nothing was touched. */
export async function enterInWindow(
  computer: Pick<ComputerUse, 'helper' | 'input' | 'lease' | 'windows'>,
  window: WindowRecord,
  strokes: readonly ReplayStroke[],
  asking: { caller: ComputerActor; signal: AbortSignal },
): Promise<void> {
  const { helper, input, lease } = computer;
  const { signal, caller } = asking;
  const untouched = (why: string) => new OstrelError('conflict', `${why} Nothing was touched.`);
  const beforePress = <T>(step: Promise<T>) =>
    step.catch((error) => {
      throw untouched(whyNotEntered(error, signal).why);
    });

  await beforePress(input.checkFree(asking));
  const endTurn = lease.begin(caller, window.hwnd);
  try {
    const { focused } = await beforePress(helper.call('focus_window', { hwnd: window.hwnd }, { signal }));
    if (!focused) throw untouched('The window could not be brought to the front.');
    const now = (await beforePress(computer.windows({ signal }))).find(({ hwnd }) => hwnd === window.hwnd);
    if (!isSamePlace(now?.rect, window.rect)) {
      throw untouched('The window moved or changed its size while it came to the front.');
    }
    const start = performance.now();
    for (const [index, stroke] of strokes.entries()) {
      const ahead = Math.min(longestWaitMs, start + stroke.t - performance.now());
      if (index > 0 && ahead > 0) await sleep(ahead, undefined, { signal });
      signal.throwIfAborted();
      try {
        const { x = 0, y = 0 } = await helper.call('cursor', {}, { signal });
        const gesture = strokePath({ x, y }, stroke, window);
        await helper.call('path', gesture.args, { signal, inputMs: gesture.ms });
      } catch (error) {
        const { why, pressed } = whyNotEntered(error, signal);
        if (index === 0 && !pressed) throw untouched(why);
        throw new OstrelError(error instanceof OstrelError ? error.code : 'internal', why);
      }
    }
  } finally {
    endTurn();
  }
}

/** Straight to the first point, then as the person did it. The helper refuses a press that another window would get. */
function strokePath(
  from: Point,
  { d, points }: ReplayStroke,
  { hwnd, rect }: WindowRecord,
): { args: PathArgs; ms: number } {
  const [left = 0, top = 0] = rect ?? [];
  const ms = clamp(Math.round(d), 1, longestStrokeMs);
  const onScreen = points.map(({ x, y }) => ({ x: Math.round(x + left), y: Math.round(y + top) }));
  const [first = from] = onScreen;
  const part = (start: number, end: number, step: number) => Math.round(start + ((end - start) * step) / approachSteps);
  const approach = Array.from({ length: approachSteps }, (_, at) => at + 1).flatMap((step) => [
    part(from.x, first.x, step),
    part(from.y, first.y, step),
    part(0, approachMs, step),
  ]);
  const held = onScreen.flatMap(({ x, y }, at) => [
    x,
    y,
    onScreen.length === 1 ? ms : Math.round((ms * at) / (onScreen.length - 1)),
  ]);
  const press = { dwellMs: 30, downMs: 0, settleMs: 0, target: hwnd };
  return {
    args: { steps: approach, from: [from.x, from.y], end: 'drag', drag: held, ...press },
    ms: approachMs + ms + slackMs,
  };
}

interface NotEntered {
  why: string;
  /** Something may have been pressed by then. */
  pressed: boolean;
}

/** A failure of a replay, in words for the agent. */
function whyNotEntered(error: unknown, signal: AbortSignal): NotEntered {
  if (signal.aborted) return { why: 'The task was stopped.', pressed: true };
  const { code, details = {} } = error instanceof OstrelError ? error : { code: 'internal' };
  switch (code) {
    case 'conflict':
      if (details.humanActive) {
        return {
          why: 'The person moved the mouse or held a button, so the pointer stopped before pressing.',
          pressed: false,
        };
      }
      if (details.covered) {
        return {
          why: 'Another window (a popup or a notification) lay over the recorded window where a press would land.',
          pressed: false,
        };
      }
      return { why: 'The person moved the mouse during a press, so it was let go early.', pressed: true };
    case 'forbidden':
      return { why: 'A press would have reached a window that is closed to computer use here.', pressed: false };
    case 'bad_request':
      return { why: 'A point of the recording lies outside the screen now.', pressed: false };
    case 'timeout':
      return { why: 'The computer did not finish the step in time.', pressed: true };
    default:
      return { why: 'The computer refused the step.', pressed: true };
  }
}
