import type { UncertainMark } from '../dictation/marks.ts';
import type { SpeechModelOffer } from '../models/speech-model-offers.ts';

/** Only the beginning of a long recording was heard. */
export interface HeardInPart {
  heardMs: number;
  durationMs: number;
}

/** Times in seconds. */
export interface TimedText {
  text: string;
  start: number;
  end: number;
}

/** What was heard in a recording. */
export interface Hearing {
  text: string;
  /** Absent for a transcript that was stored before, and for silence. */
  by?: 'plan' | 'listener' | 'service' | 'local';
  /** The ChatGPT plan was tried first, and failed. */
  planMissed?: true;
  partial?: HeardInPart;
  segments?: TimedText[];
  words?: (TimedText & { confidence?: number })[];
  marks?: UncertainMark[];
}

export interface SpokenAudio {
  /** Base64 of 16-bit mono PCM. */
  audio: string;
  sampleRate: number;
  durationMs: number;
}

export interface LocalSpeechModels {
  models: SpeechModelOffer[];
  engine: { ready: boolean; error?: string };
}

/** How far the download of a local speech model is, in bytes of the model and its companions. */
export interface SpeechPull {
  id: string;
  state: 'downloading' | 'unpacking' | 'failed' | 'done';
  done: number;
  total: number;
  error?: string;
  /** The system started it, not the person. */
  auto?: true;
}

/** The ChatGPT plan's login as the person's own phone gets it. */
export interface PlanLoginToken {
  token: string;
  accountId?: string;
  expiresAt: number;
}
