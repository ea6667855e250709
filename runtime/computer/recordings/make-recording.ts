import { clamp } from '../../../common/clamp.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { appendRecordingLog, type InputRecording } from '../../security/secrets/input-recording.ts';
import {
  type Edges,
  longestReplayMs,
  type RawRecording,
  type RecordedStroke,
  type ScreenElement,
  type ScreenSize,
  type StoredRecording,
} from './recording.ts';
import { replayDuration } from './replay-times.ts';

const maxStrokes = 64;
const maxPoints = 400;
const maxElements = 64;
const maxClickables = 200;

export interface RecordingOrigin extends Pick<InputRecording, 'surface' | 'device' | 'model'> {
  at: number;
  agent: string;
}

/** The form in which a recording is stored. Throws when it could never be replayed. */
export function makeRecording(raw: RawRecording, { at, agent, ...from }: RecordingOrigin): StoredRecording {
  const [w, h] = [Math.round(raw.screen.w), Math.round(raw.screen.h)];
  if (!(w > 0 && h > 0)) throwUnavailable('The device did not report its screen size, so nothing was stored.');
  const app = words(raw.app, 200);
  if (!app) throwUnavailable('The device did not say which app was in front, so nothing was stored.');
  if (raw.strokes.length > maxStrokes) {
    throwBadRequest('A recording holds at most 64 touches or clicks; nothing was stored.');
  }
  const elements = raw.elements.slice(0, maxElements).map((element) => storedElement(element, w, h));
  const strokes = raw.strokes.flatMap((stroke) => storedStroke(stroke, { w, h, elements: elements.length }));
  if (strokes.length === 0) {
    throw new OstrelError('conflict', 'The recording holds no touch or click, so nothing was stored.');
  }
  if (replayDuration(strokes) > longestReplayMs) {
    throwBadRequest(
      'Entering this recording would take longer than 15 s even with the pauses shortened (a very long press or swipe), so it could never be replayed; nothing was stored. Ask the person to record it again, a little quicker.',
    );
  }
  const recording: StoredRecording = dropUndefined({
    ...from,
    model: words(from.model, 80),
    app,
    title: words(raw.title, 200),
    locked: raw.locked === true || undefined,
    screen: screenOf(raw.screen, w, h),
    elements,
    strokes,
    fingerprint: raw.clickables.slice(0, maxClickables).flatMap((box) => (isBox(box) ? [fractions(box, w, h)] : [])),
    changes: raw.changed === true,
    status: 'ready',
    log: [],
    recorded: at,
  });
  const entry = { at, agent, device: from.device, action: 'record', result: 'recorded' } as const;
  return appendRecordingLog(recording, entry) as StoredRecording;
}

function screenOf({ rotation, density }: ScreenSize, w: number, h: number): ScreenSize {
  const whole = (value?: number) => (Number.isFinite(value) ? Math.round(value ?? 0) : undefined);
  return dropUndefined({ w, h, rotation: whole(rotation), density: whole(density) || undefined });
}

function storedElement({ b, cls, id, label }: ScreenElement, w: number, h: number): ScreenElement {
  return dropUndefined({
    b: fractions(isBox(b) ? b : [0, 0, 1, 1], w, h),
    cls: words(cls, 80),
    id: words(id, 200),
    label: words(label, 120),
  });
}

function storedStroke(
  { t, d, p }: RawRecording['strokes'][number],
  { w, h, elements }: { w: number; h: number; elements: number },
): RecordedStroke[] {
  const points = p.slice(0, maxPoints).flatMap(([x = NaN, y = NaN, at = NaN, element = -1]) => {
    if (![x, y, at].every(Number.isFinite)) return [];
    const isKnown = Number.isInteger(element) && element >= 0 && element < elements;
    const point: RecordedStroke['p'][number] = [
      fraction(clamp(x / w, 0, 1)),
      fraction(clamp(y / h, 0, 1)),
      Math.max(0, Math.round(at)),
      isKnown ? element : -1,
    ];
    return [point];
  });
  const last = points.at(-1);
  if (!last) return [];
  const lasted = Number.isFinite(d) ? Math.round(d) : last[2];
  return [{ t: Number.isFinite(t) ? Math.max(0, Math.round(t)) : 0, d: Math.max(1, lasted), p: points }];
}

function isBox(box: unknown): box is Edges {
  if (!Array.isArray(box) || box.length !== 4 || !box.every(Number.isFinite)) return false;
  const [left, top, right, bottom] = box;
  return right > left && bottom > top;
}

function fractions([left, top, right, bottom]: Edges, w: number, h: number): Edges {
  return [fraction(left / w), fraction(top / h), fraction(right / w), fraction(bottom / h)];
}

function fraction(value: number): number {
  return Math.round(value * 10_000) / 10_000;
}

function words(text: string | undefined, max: number): string | undefined {
  return firstChars((text ?? '').trim(), max) || undefined;
}
