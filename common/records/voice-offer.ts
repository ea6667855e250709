import type { Account } from './account.ts';

/** The voices that agents may speak with, by the names that people read. */
export const voiceEngineLabels = {
  'codex-live': 'ChatGPT Live',
  'gpt-live': 'GPT-Live',
  'gpt-realtime': 'GPT Realtime',
  'gemini-live': 'Gemini Live',
  talker: 'Free voice',
} as const;
export type VoiceEngineId = keyof typeof voiceEngineLabels;
export const voiceEngineIds = Object.keys(voiceEngineLabels) as VoiceEngineId[];

/** A voice that can speak in a call, as the person sees it. */
export interface VoiceOffer {
  id: VoiceEngineId;
  model: string;
  label: string;
  paid: 'plan' | 'api' | 'free';
  perMinuteUsd?: number;
  unofficial?: true;
  available: boolean;
  /** Why it cannot run now. */
  why?: string;
  /** The person switched it off. */
  off?: true;
}

export interface VoiceCandidate {
  /** Carries and pays the voice. The free one has none. */
  account?: Account;
  offer: VoiceOffer;
}
