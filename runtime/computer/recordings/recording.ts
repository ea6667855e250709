import type { InputRecording } from '../../security/secrets/input-recording.ts';

/** Left, top, right and bottom: pixels of a screen, or fractions of it in what is stored. */
export type Edges = [left: number, top: number, right: number, bottom: number];

export interface ScreenSize {
  w: number;
  h: number;
  rotation?: number;
  density?: number;
}

export interface ScreenElement {
  b: Edges;
  cls?: string;
  id?: string;
  label?: string;
}

/** `t` counts from the start of the recording. Points are x, y, time within the stroke, and the element they are on, or -1. */
export interface RecordedStroke {
  t: number;
  d: number;
  p: [x: number, y: number, t: number, element: number][];
}

/** What a device hands over, in pixels of its screen or of the window. */
export interface RawRecording {
  screen: ScreenSize;
  app: string;
  title?: string;
  locked?: boolean;
  strokes: { t: number; d: number; p: number[][] }[];
  elements: ScreenElement[];
  /** All that could be pressed there. */
  clickables: Edges[];
  /** The screen was another one afterwards. */
  changed: boolean;
}

/** As it lies in the vault. Boxes and points are fractions of the screen. */
export interface StoredRecording extends InputRecording {
  title?: string;
  locked?: true;
  screen: ScreenSize;
  elements: ScreenElement[];
  strokes: RecordedStroke[];
  fingerprint: Edges[];
  changes: boolean;
  recorded: number;
}

/** What a device shows at this moment, in pixels. */
export interface ScreenNow extends ScreenSize {
  app?: string;
  locked?: boolean;
  title?: string;
  /** Its elements could be read. */
  readable: boolean;
  nodes: (ScreenElement & { clickable?: boolean })[];
}

/** One touch, click or drag to be entered: `t` counts from the start of the replay. */
export interface ReplayStroke {
  t: number;
  d: number;
  points: { x: number; y: number }[];
}

/** For each of the person's phases: to begin, and to finish. */
export const recordingSeconds = 90;
export const longestReplayMs = 15_000;
