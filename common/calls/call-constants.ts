import { minuteMs } from '../time/durations.ts';
import type { CallDevice } from './call-ids.ts';

/** In force while the setting `calls.stopWords` is unset: German, then English. */
export const builtInStopWords: readonly string[] = [
  'stop',
  'stopp',
  'halt',
  'warte',
  'abbrechen',
  'hör auf',
  'mach das nicht',
  'nicht machen',
  'wait',
  'cancel',
  'hold on',
  "don't do that",
  'stop that',
];

/** In force while the setting `calls.resumeWords` is unset. */
export const builtInResumeWords: readonly string[] = [
  'weiter',
  'mach weiter',
  'passt weiter',
  'go on',
  'continue',
  'carry on',
];

/** What the bus event `calls.voiceControl` carries. */
export type VoiceControl =
  | { type: 'tamsel.voice_ended'; reason: string }
  | { type: 'tamsel.voice_renew' }
  /**
   * Another window has brought up the call's voice. It hears of this before it has its own. With a device's key, the free
   * voice speaks in another window of that device.
   */
  | { type: 'tamsel.voice_taken'; holder?: CallDevice }
  /** With an agent, its own voice beside the main one. */
  | { type: 'tamsel.output_cut'; on: boolean; agentId?: string }
  | { type: 'tamsel.mouth'; agentId: string; open: boolean };

export const captionLinesKept = 6;
export const audioPortFormat = { rate: 24_000, frameBytes: 960 } as const;
/** How long a spoken stop word holds the agents' work. */
export const workStopHoldMs = 10 * minuteMs;

/** Why a device ends its part of a call that another holds now; no failure. */
export const callMovedReason = 'The call goes on on another device.';
export const aiVoiceLabel = 'AI voice (machine-generated)';

/** The settings `calls.stopWords` and `calls.resumeWords`. An empty list would switch its command off. */
export function callWords({
  stopWords,
  resumeWords,
}: {
  stopWords?: readonly string[];
  resumeWords?: readonly string[];
}) {
  const orBuiltIn = (words: readonly string[] = [], builtIn: readonly string[]) => (words.length > 0 ? words : builtIn);
  return { stop: orBuiltIn(stopWords, builtInStopWords), resume: orBuiltIn(resumeWords, builtInResumeWords) };
}
