import { clamp } from '../../../common/clamp.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asObject, type JsonObject, trimmed } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import {
  appendRecordingLog,
  type InputRecording,
  type RecordedBox,
  type RecordedElement,
  type RecordedStroke,
} from '../../security/secrets/input-recording.ts';
import { longestReplayMs, replayDuration } from './replay-timeline.ts';

/** What a device hands over, in pixels. */
export interface RawRecording {
  screen: InputRecording['screen'];
  app: string;
  title?: string;
  locked?: true;
  strokes: { t: unknown; d: unknown; p: unknown[][] }[];
  elements: JsonObject[];
  clickables: unknown[];
  changed: boolean;
}

interface Origin {
  surface: InputRecording['surface'];
  device: string;
  model?: string;
  at: number;
  agent: string;
}

const most = { strokes: 64, points: 400, elements: 64, clickables: 200 };

/** A recording as it is stored. Throws where it could never be entered again. */
export function makeRecording(raw: RawRecording, { surface, device, model, at, agent }: Origin): InputRecording {
  const [w, h] = [Math.round(raw.screen.w), Math.round(raw.screen.h)];
  if (!(w > 0 && h > 0)) throwUnavailable('The device did not report its screen size, so nothing was stored.');
  const app = firstChars(raw.app.trim(), 200);
  if (!app) throwUnavailable('The device did not say which app was in front, so nothing was stored.');
  if (raw.strokes.length > most.strokes) {
    throwBadRequest(`A recording holds at most ${most.strokes} touches or clicks; nothing was stored.`);
  }
  const elements = raw.elements.slice(0, most.elements).map((element) => elementOf(element, w, h));
  const strokes = raw.strokes.flatMap((stroke) => strokeOf(stroke, elements.length, w, h));
  if (strokes.length === 0) {
    throw new OstrelError('conflict', 'The recording holds no touch or click, so nothing was stored.');
  }
  if (replayDuration(strokes) > longestReplayMs) {
    throwBadRequest(
      'Entering this recording would take longer than 15 s even with the pauses shortened (a very long press or swipe), so it could never be replayed; nothing was stored. Ask the person to record it again, a little quicker.',
    );
  }
  const title = firstChars(trimmed(raw.title), 200);
  const recording: InputRecording = {
    surface,
    device,
    ...(model && { model: firstChars(model, 80) }),
    app,
    ...(title && { title }),
    ...(raw.locked && { locked: true }),
    screen: { ...raw.screen, w, h },
    elements,
    strokes,
    fingerprint: raw.clickables.slice(0, most.clickables).flatMap((box) => {
      const found = boxIn(box);
      return found ? [fractions(found, w, h)] : [];
    }),
    changes: raw.changed,
    status: 'ready',
    log: [],
    recorded: at,
  };
  return appendRecordingLog(recording, { at, agent, device, action: 'record', result: 'recorded' });
}

function elementOf(element: JsonObject, w: number, h: number): RecordedElement {
  const { b, cls, id, label } = asObject(element);
  const named = { cls: firstChars(trimmed(cls), 80), id: firstChars(trimmed(id), 200) };
  const shown = firstChars(trimmed(label), 120);
  return {
    b: fractions(boxIn(b) ?? [0, 0, 1, 1], w, h),
    ...(named.cls && { cls: named.cls }),
    ...(named.id && { id: named.id }),
    ...(shown && { label: shown }),
  };
}

function strokeOf({ t, d, p }: RawRecording['strokes'][number], elements: number, w: number, h: number) {
  const points = p.slice(0, most.points).flatMap(([x, y, ms, element]): RecordedStroke['p'] => {
    if (!isNumber(x) || !isNumber(y) || !isNumber(ms)) return [];
    const isKnown = Number.isInteger(element) && Number(element) >= 0 && Number(element) < elements;
    return [[share(x, w), share(y, h), Math.max(0, Math.round(ms)), isKnown ? Number(element) : -1]];
  });
  const last = points.at(-1);
  if (!last) return [];
  const [start, length] = [isNumber(t) ? t : 0, isNumber(d) ? d : last[2]];
  return [{ t: Math.max(0, Math.round(start)), d: Math.max(1, Math.round(length)), p: points }];
}

function boxIn(value: unknown): RecordedBox | undefined {
  if (!Array.isArray(value) || value.length !== 4 || !value.every(isNumber)) return undefined;
  const [left = 0, top = 0, right = 0, bottom = 0] = value;
  return right > left && bottom > top ? [left, top, right, bottom] : undefined;
}

function fractions([left, top, right, bottom]: RecordedBox, w: number, h: number): RecordedBox {
  return [rounded(left / w), rounded(top / h), rounded(right / w), rounded(bottom / h)];
}

function share(value: number, whole: number): number {
  return rounded(clamp(value / whole, 0, 1));
}

function rounded(value: number): number {
  return Math.round(value * 10_000) / 10_000;
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}
