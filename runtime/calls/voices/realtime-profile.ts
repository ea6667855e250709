import { realtimeDefault } from '../../../common/models/models-for-use.ts';
import { voiceFor } from '../../../common/models/realtime-voices.ts';
import type { Account } from '../../../common/records/account.ts';
import type { VoiceEngineId } from '../../../common/records/voice-offer.ts';
import { geminiLive } from '../providers/gemini-live.ts';
import { gptRealtime } from '../providers/gpt-realtime.ts';
import type { ProviderAccess } from '../providers/voice-socket.ts';
import type { SocketVoiceEngine } from './voice-engine.ts';

interface RealtimeProfile {
  engine: Extract<VoiceEngineId, 'gpt-realtime' | 'gemini-live'>;
  /** The highest is taken. */
  rank(model: string): number;
  defaultModel?: string;
  voice(name?: string): string;
  connect(access: ProviderAccess): SocketVoiceEngine;
}

const ownName = /^gpt-realtime(-\d+(\.\d+)?)?(-mini)?(-\d{4}-\d\d-\d\d)?$/i;

const openAi: Omit<RealtimeProfile, 'defaultModel'> = {
  engine: 'gpt-realtime',
  rank: (model) => Number(ownName.test(model)),
  voice: (name) => voiceFor('openai', name, [], 'marin'),
  connect: gptRealtime,
};

const google: Omit<RealtimeProfile, 'defaultModel'> = {
  engine: 'gemini-live',
  rank: (model) =>
    Number(/gemini-(?:live-)?(\d+(?:\.\d+)?)/i.exec(model)?.[1] ?? 0) - (/thinking/i.test(model) ? 0.5 : 0),
  voice: (name) => voiceFor('google', name, [], 'Kore'),
  connect: geminiLive,
};

/** How the account's provider speaks over a socket, if it does. */
export function realtimeProfile({ provider }: Pick<Account, 'provider'>): RealtimeProfile | undefined {
  const profile =
    provider === 'google' ? google : provider === 'openai' || provider === 'compatible' ? openAi : undefined;
  return profile && { ...profile, defaultModel: realtimeDefault(provider) };
}
