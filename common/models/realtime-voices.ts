import type { Account } from '../records/account.ts';
import { capitalized } from '../text/cut-text.ts';
import type { AccountProvider } from './providers.ts';

type VoiceProvider = 'openai' | 'google';

export interface SocketVoice {
  engine: 'gpt-realtime' | 'gemini-live';
  /** Whose voices it speaks with. */
  voices: VoiceProvider;
  /** The model that its live calls usually take. */
  model: string | undefined;
}

/** The providers whose keys carry a live voice over a socket. */
const socketVoices = {
  openai: { engine: 'gpt-realtime', voices: 'openai', model: 'gpt-realtime-2.1' },
  compatible: { engine: 'gpt-realtime', voices: 'openai', model: undefined },
  google: { engine: 'gemini-live', voices: 'google', model: 'gemini-4-live' },
} satisfies Partial<Record<AccountProvider, SocketVoice>>;

export function socketVoiceOf(provider: string): SocketVoice | undefined {
  return new Map<string, SocketVoice>(Object.entries(socketVoices)).get(provider);
}

const table: [VoiceProvider, 'low' | 'high', string[]][] = [
  ['openai', 'low', ['cedar', 'ash', 'echo', 'ballad', 'verse']],
  ['openai', 'high', ['marin', 'coral', 'sage', 'shimmer', 'alloy']],
  ['google', 'low', ['Charon', 'Fenrir', 'Orus', 'Puck']],
  ['google', 'high', ['Kore', 'Aoede', 'Leda', 'Zephyr']],
];

export interface VoiceChoice {
  id: string;
  provider: VoiceProvider;
  label: string;
  tone: 'low' | 'high';
}

const voiceChoices = table.flatMap(([provider, tone, ids]) =>
  ids.map((id): VoiceChoice => ({ id, provider, label: capitalized(id), tone })),
);

export function voiceById(name: string): VoiceChoice | undefined {
  return voiceChoices.find(({ id }) => id.toLowerCase() === name.trim().toLowerCase());
}

type VoiceAccount = Pick<Account, 'provider' | 'enabled' | 'planVoice'>;

/** The voices of the providers that the accounts reach; OpenAI's when they reach none. */
export function voicesForAccounts(accounts: readonly VoiceAccount[]): VoiceChoice[] {
  const reached = accounts.flatMap((account) => (account.enabled && voiceProviderOf(account)) || []);
  return voiceChoices.filter(({ provider }) =>
    reached.length > 0 ? reached.includes(provider) : provider === 'openai',
  );
}

function voiceProviderOf({ provider, planVoice }: VoiceAccount): VoiceProvider | undefined {
  return provider === 'codex' && planVoice ? 'openai' : socketVoiceOf(provider)?.voices;
}

/** An agent keeps its tone on another provider: it gets the voice at the same place among those of that tone. */
export function sameToneVoice(provider: VoiceProvider, name: string): string | undefined {
  for (const [, tone, ids] of table) {
    const place = ids.findIndex((id) => id.toLowerCase() === name.toLowerCase());
    if (place < 0) continue;
    const theirs = table.find((row) => row[0] === provider && row[1] === tone)?.[2] ?? [];
    return theirs[place % theirs.length];
  }
  return undefined;
}

/** `extra`: the provider's voices that the table does not hold. */
export function voiceFor(provider: VoiceProvider, name = '', extra: readonly string[], fallback: string): string {
  return extra.find((id) => id.toLowerCase() === name.toLowerCase()) ?? sameToneVoice(provider, name) ?? fallback;
}
