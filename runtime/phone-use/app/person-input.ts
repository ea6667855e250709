import { throwBadRequest } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ReplayStroke } from '../../computer/recordings/replay-timeline.ts';
import type { StepOptions } from '../phone-records.ts';
import type { AppSteps } from './app-steps.ts';
import { readRecorded } from './read-answers.ts';
import { withNewerApp } from './step-failures.ts';

const recordS = 90;
const oldApp = 'Input recordings need a newer Tamsel app on this phone (it updates itself).';
const mostStrokes = 64;
const mostPoints = 400;
const longestReplayMs = 15 * secondMs;

/** What the phone must still show when the replay begins. */
export interface ExpectedScreen {
  pkg?: string;
  locked?: boolean;
  width: number;
  height: number;
  rotation?: number;
}

/** The person touches the phone, and the app writes it down. */
export async function recordOnPhone(steps: AppSteps, wanted: string | undefined, options: StepOptions) {
  const serial = steps.phones.pick(wanted);
  // As long to begin as to end.
  const deadlineMs = (2 * recordS + 20) * secondMs;
  const asked = steps.ask(serial, { op: 'record', args: { seconds: recordS }, deadlineMs, acts: true }, options);
  const answer = await withNewerApp('record', `${oldApp} Nothing was recorded.`, asked);
  return { serial, ...readRecorded(asObject(answer)) };
}

export async function enterOnPhone(
  steps: AppSteps,
  wanted: string | undefined,
  { strokes, expect }: { strokes: readonly ReplayStroke[]; expect: ExpectedScreen },
  options: StepOptions,
): Promise<void> {
  const durationMs = Math.max(0, ...strokes.map(({ t, d }) => t + d));
  if (strokes.length === 0 || strokes.length > mostStrokes || durationMs > longestReplayMs) {
    throwBadRequest(`A replay holds 1–${mostStrokes} strokes and lasts at most 15 s. Nothing was touched.`);
  }
  const sent = strokes.map(({ t, d, points }) => ({
    t: Math.round(t),
    d: Math.max(1, Math.round(d)),
    points: points.slice(0, mostPoints).flatMap(({ x, y }) => [Math.round(x), Math.round(y)]),
  }));
  const deadlineMs = Math.max(20 * secondMs, durationMs + 8 * secondMs);
  const step = { op: 'gesture', args: { strokes: sent, expect, durationMs }, deadlineMs, acts: true };
  await withNewerApp('gesture', `${oldApp} Nothing was touched.`, steps.ask(steps.phones.pick(wanted), step, options));
}
