import type { Account } from './account.ts';

export type VoiceEngineId = 'codex-live' | 'gpt-live' | 'gpt-realtime' | 'gemini-live' | 'talker';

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
