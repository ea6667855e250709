import { realtimeDefault } from '../../../common/models/models-for-use.ts';
import type { Account } from '../../../common/records/account.ts';
import type { VoiceEngineId } from '../../../common/records/voice-offer.ts';

interface RealtimeProfile {
  engine: Extract<VoiceEngineId, 'gpt-realtime' | 'gemini-live'>;
  /** The highest is taken. */
  rank(model: string): number;
  defaultModel?: string;
}

const ownName = /^gpt-realtime(-\d+(\.\d+)?)?(-mini)?(-\d{4}-\d\d-\d\d)?$/i;

const openAi: Omit<RealtimeProfile, 'defaultModel'> = {
  engine: 'gpt-realtime',
  rank: (model) => Number(ownName.test(model)),
};

const google: Omit<RealtimeProfile, 'defaultModel'> = {
  engine: 'gemini-live',
  rank: (model) =>
    Number(/gemini-(?:live-)?(\d+(?:\.\d+)?)/i.exec(model)?.[1] ?? 0) - (/thinking/i.test(model) ? 0.5 : 0),
};

/** How the account's provider speaks over a socket, if it does. */
export function realtimeProfile({ provider }: Pick<Account, 'provider'>): RealtimeProfile | undefined {
  const profile =
    provider === 'google' ? google : provider === 'openai' || provider === 'compatible' ? openAi : undefined;
  return profile && { ...profile, defaultModel: realtimeDefault(provider) };
}
