import { type VoiceEngineId, voiceEngineIds } from '../records/voice-offer.ts';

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

export const bindModes = ['localhost', 'lan', 'tailscale'] as const;
export type BindMode = (typeof bindModes)[number];

export const peerModes = ['lan', 'tailscale', 'off'] as const;
export type PeerMode = (typeof peerModes)[number];

/** The steps of the first-run guide, in order. */
export const onboardingSteps = ['tour', 'ai', 'about', 'done'] as const;
export type OnboardingStep = (typeof onboardingSteps)[number];
