import { throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { InputLog, RecordingLog } from '../../../common/records/secret.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';

/** Left, top, right and bottom, as fractions of the screen or window. */
export type RecordedBox = [number, number, number, number];

/** Something that the strokes pressed. */
export interface RecordedElement {
  b: RecordedBox;
  cls?: string;
  id?: string;
  label?: string;
}

/** A touch, a click or a drag. */
export interface RecordedStroke {
  /** When it began, in milliseconds since the recording did. */
  t: number;
  /** How long it took. */
  d: number;
  /** As fractions, with the milliseconds within the stroke, and the index of the pressed element or -1. */
  p: [x: number, y: number, ms: number, element: number][];
}

/** Taps or clicks that the person recorded on a device. */
export interface InputRecording extends JsonObject {
  surface: 'android' | 'windows';
  device: string;
  model?: string;
  app: string;
  title?: string;
  /** On the phone's lock screen. */
  locked?: true;
  /** In pixels. */
  screen: { w: number; h: number; rotation?: number; density?: number };
  elements: RecordedElement[];
  strokes: RecordedStroke[];
  /** What could be pressed there. */
  fingerprint: RecordedBox[];
  /** The screen changed when the person was done. */
  changes: boolean;
  status: InputLog['status'];
  log: RecordingLog[];
  recorded?: number;
}

const header = 'tamsel-input/1';
const maxLogEntries = 20;

export function inputRecordingText(recording: InputRecording): string {
  return `${header}\n${JSON.stringify(recording)}`;
}

export function parseInputRecording(text: string): InputRecording {
  const first = firstLine(text);
  if (first.trim() !== header) throwBadRequest('This secret is not an input recording.');
  const stored = tryParseJson(text.slice(first.length));
  if (!isRecording(stored)) throwBadRequest('This input recording cannot be read; ask the person to record it again.');
  return {
    ...stored,
    status: stored.status === 'check' ? 'check' : 'ready',
    log: Array.isArray(stored.log) ? stored.log : [],
    changes: stored.changes === true,
  };
}

export function appendRecordingLog(recording: InputRecording, entry: RecordingLog): InputRecording {
  const cut = {
    ...entry,
    agent: firstChars(entry.agent, 60),
    device: firstChars(entry.device, 120),
    result: firstChars(entry.result, 200),
  };
  return { ...recording, log: [...recording.log, cut].slice(-maxLogEntries) };
}

export function inputRecordingHint({ status, surface }: InputRecording): string {
  return `${status === 'check' ? 'Check needed' : 'Ready'} · ${surface === 'android' ? 'phone input' : 'PC input'}`;
}

function isRecording(value: unknown): value is InputRecording {
  if (!isPlainObject(value) || !isPlainObject(value.screen)) return false;
  return (
    (value.surface === 'android' || value.surface === 'windows') &&
    [value.screen.w, value.screen.h].every(Number.isFinite) &&
    [value.strokes, value.elements, value.fingerprint].every(Array.isArray) &&
    typeof value.app === 'string'
  );
}
