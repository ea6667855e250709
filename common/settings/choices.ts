import { type VoiceEngineId, voiceEngineIds } from '../records/voice-offer.ts';

// What a setting may be. Its type is made from the list that also checks it, so neither knows a value that the other lacks.

export const themes = ['light', 'dark', 'system'] as const;
export type Theme = (typeof themes)[number];

export const aiLanguages = ['same', 'english'] as const;
export type AiLanguage = (typeof aiLanguages)[number];

export const costModes = ['economy', 'balanced', 'best'] as const;
export type CostMode = (typeof costModes)[number];

export type VoiceEngineChoice = 'auto' | VoiceEngineId;
export const voiceEngineChoices: readonly VoiceEngineChoice[] = ['auto', ...voiceEngineIds];

export const ringModes = ['sound', 'display', 'never'] as const;
export type RingMode = (typeof ringModes)[number];

export const ringNights = ['display', 'phone-sound'] as const;
export type RingNight = (typeof ringNights)[number];

export const floorModes = ['off', 'on'] as const;
export type FloorMode = (typeof floorModes)[number];

export const realtimeUses = ['auto', 'off'] as const;
export type RealtimeUse = (typeof realtimeUses)[number];

export const bindModes = ['localhost', 'lan', 'tailscale'] as const;
export type BindMode = (typeof bindModes)[number];

export const peerModes = ['lan', 'tailscale', 'off'] as const;
export type PeerMode = (typeof peerModes)[number];

/** The steps of the first-run guide, in order. */
export const onboardingSteps = ['tour', 'ai', 'about', 'done'] as const;
export type OnboardingStep = (typeof onboardingSteps)[number];
