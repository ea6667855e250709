import { isNearbyHost, tryParseUrl } from '../web-hosts.ts';
import { type CliProvider, cliProviders, codingAgents, isCliProvider } from './coding-agents.ts';

const localProviders = ['ollama', 'lmstudio', 'llamacpp', 'vllm'] as const;
const mediaProviders = ['elevenlabs', 'fal'] as const;
const compatibleProviders = [
  'openrouter',
  'google',
  'xai',
  'deepseek',
  'groq',
  ...localProviders,
  'compatible',
] as const;
export const endpointProviders = ['openai', 'anthropic', ...compatibleProviders] as const;

type ServiceProvider = (typeof endpointProviders)[number] | (typeof mediaProviders)[number] | 'decision-api';

/** Whatever a model account can reach: a coding agent's plan, a service or a server. */
export type AccountProvider = CliProvider | ServiceProvider;

const serviceNames: Record<ServiceProvider, string> = {
  openai: 'OpenAI API',
  anthropic: 'Anthropic API',
  openrouter: 'OpenRouter',
  google: 'Gemini API',
  xai: 'xAI API',
  deepseek: 'DeepSeek API',
  groq: 'Groq API',
  ollama: 'Ollama',
  lmstudio: 'LM Studio',
  llamacpp: 'llama.cpp',
  vllm: 'vLLM',
  compatible: 'Custom server',
  elevenlabs: 'ElevenLabs',
  fal: 'fal.ai',
  'decision-api': 'Decision API',
};

const providerNames = new Map<string, string>([
  ...cliProviders.map((id) => [id, codingAgents[id].name] as const),
  ...Object.entries(serviceNames),
]);

export const accountProviders = [...providerNames.keys()] as AccountProvider[];

export const engineKinds = ['codex', 'claude', 'openai', 'anthropic', 'compatible', 'acp'] as const;
export type EngineKind = (typeof engineKinds)[number];

/**
 * The environment variables that hold a service's keys: each goes to its own address alone, so "compatible" can have none.
 * Coding CLIs are started without them, or would bill a key in place of a plan.
 */
const keyVariablesOf = {
  openai: ['OPENAI_API_KEY'],
  anthropic: ['ANTHROPIC_API_KEY'],
  openrouter: ['OPENROUTER_API_KEY'],
  google: ['GEMINI_API_KEY', 'GOOGLE_API_KEY'],
  xai: ['XAI_API_KEY'],
  deepseek: ['DEEPSEEK_API_KEY'],
  ollama: ['OLLAMA_API_KEY'],
  groq: ['GROQ_API_KEY'],
  elevenlabs: ['ELEVENLABS_API_KEY'],
  fal: ['FAL_KEY'],
  lmstudio: [],
  llamacpp: [],
  vllm: [],
  compatible: [],
  'decision-api': [],
} as const satisfies Record<ServiceProvider, readonly string[]>;

export type KeyVariable = (typeof keyVariablesOf)[ServiceProvider][number];

export const keyVariables: readonly KeyVariable[] = Object.values(keyVariablesOf).flat();

export const loopbackHosts: readonly string[] = ['localhost', '127.0.0.1', '[::1]', '::1'];

export function isAccountProvider(id: string): id is AccountProvider {
  return providerNames.has(id);
}

/** Also an account's default label. The id stands in for a provider that this version does not know. */
export function providerName(id: string): string {
  return providerNames.get(id) ?? id;
}

/** Nothing for the media keys and the decision API: no engine runs turns on them. */
export function engineKindOf(provider: string): EngineKind | undefined {
  if (isCliProvider(provider)) return codingAgents[provider].engine;
  if (provider === 'openai' || provider === 'anthropic') return provider;
  return compatibleProviders.some((id) => id === provider) ? 'compatible' : undefined;
}

export function isLocalProvider(provider: string): boolean {
  return localProviders.some((id) => id === provider);
}

export function isMediaProvider(provider: string): boolean {
  return mediaProviders.some((id) => id === provider);
}

/** The two whose usage windows are read and watched. */
export function isPlanProvider(provider: string): provider is 'codex' | 'claude' {
  return provider === 'codex' || provider === 'claude';
}

/** A local model server, or any endpoint on this PC or in its own network. */
export function isLocalAccount({ provider, baseUrl }: { provider: string; baseUrl?: string }): boolean {
  return isLocalProvider(provider) || isNearbyHost(tryParseUrl(baseUrl ?? '')?.hostname ?? '');
}

/**
 * What is sent to it stays on this PC, in its network or on the person's own server. The account of a service on the web
 * does not, even at an address here: that is a relay. Models may differ from their server: see `isNearbyModel`.
 */
export function staysNearby({ provider, baseUrl, ownServer }: ServerPlace): boolean {
  const host = tryParseUrl(baseUrl ?? '')?.hostname;
  if (isLocalProvider(provider)) return !host || (ownServer ?? isNearbyHost(host));
  return provider === 'compatible' && (ownServer ?? isNearbyHost(host ?? ''));
}

export interface ServerPlace {
  provider: string;
  baseUrl?: string;
  ownServer?: boolean;
}

export function providerOfKeyVariable(name: string): AccountProvider | undefined {
  const services = Object.keys(keyVariablesOf) as ServiceProvider[];
  return services.find((service) => keyVariablesOf[service].some((known) => known === name));
}
