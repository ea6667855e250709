import { isNearbyHost, tryParseUrl } from '../web-hosts.ts';

/** Every provider of a model account with its display name, which is also an account's default label. */
export const providerNames = {
  codex: 'Codex',
  claude: 'Claude Code',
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
  'gemini-cli': 'Gemini CLI',
  antigravity: 'Google Antigravity',
  copilot: 'Copilot CLI',
  'kimi-cli': 'Kimi Code',
  'grok-cli': 'Grok Build',
  elevenlabs: 'ElevenLabs',
  fal: 'fal.ai',
  'decision-api': 'Decision API',
} as const satisfies Record<AccountProvider, string>;

/** Each has its engine, or is one of those that run no turns. */
export type AccountProvider =
  (typeof engineFamilies)[EngineKind][number] | (typeof mediaProviders)[number] | 'decision-api';

export const accountProviders = Object.keys(providerNames) as AccountProvider[];

const localProviders = ['ollama', 'lmstudio', 'llamacpp', 'vllm'] as const;
const mediaProviders = ['elevenlabs', 'fal'] as const;
export const acpProviders = ['gemini-cli', 'antigravity', 'copilot', 'kimi-cli', 'grok-cli'] as const;
export const cliProviders = ['codex', 'claude', ...acpProviders] as const;
export const installableClis = ['claude', 'codex', 'gemini-cli', 'antigravity', 'grok-cli', 'kimi-cli'] as const;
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

export type CliProvider = (typeof cliProviders)[number];
export type InstallableCli = (typeof installableClis)[number];

const engineFamilies = {
  codex: ['codex'],
  claude: ['claude'],
  openai: ['openai'],
  anthropic: ['anthropic'],
  compatible: compatibleProviders,
  acp: acpProviders,
} as const;

export type EngineKind = keyof typeof engineFamilies;

const familyOfProvider = new Map<string, EngineKind>(
  Object.entries(engineFamilies).flatMap(([kind, providers]) => providers.map((id) => [id, kind as EngineKind])),
);

/** The environment variables that hold provider keys. Coding CLIs are started without them. */
export const providerKeyVariables = {
  OPENAI_API_KEY: 'openai',
  ANTHROPIC_API_KEY: 'anthropic',
  OPENROUTER_API_KEY: 'openrouter',
  GEMINI_API_KEY: 'google',
  GOOGLE_API_KEY: 'google',
  XAI_API_KEY: 'xai',
  DEEPSEEK_API_KEY: 'deepseek',
  OLLAMA_API_KEY: 'ollama',
  GROQ_API_KEY: 'groq',
  ELEVENLABS_API_KEY: 'elevenlabs',
  FAL_KEY: 'fal',
} as const satisfies Record<string, AccountProvider>;

export type KeyVariable = keyof typeof providerKeyVariables;

export const keyVariables = Object.keys(providerKeyVariables) as KeyVariable[];

export const loopbackHosts: readonly string[] = ['localhost', '127.0.0.1', '[::1]', '::1'];

export function isAccountProvider(id: string): id is AccountProvider {
  return Object.hasOwn(providerNames, id);
}

/** The id stands in for a provider that this version does not know. */
export function providerName(id: string): string {
  return isAccountProvider(id) ? providerNames[id] : id;
}

/** Nothing for the media keys and the decision API: no engine runs turns on them. */
export function engineKindOf(provider: string): EngineKind | undefined {
  return familyOfProvider.get(provider);
}

export function isLocalProvider(provider: string): boolean {
  return localProviders.some((id) => id === provider);
}

export function isMediaProvider(provider: string): boolean {
  return mediaProviders.some((id) => id === provider);
}

export function isCliProvider(provider: string): provider is CliProvider {
  return cliProviders.some((id) => id === provider);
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

export function isAcpEngine(provider: string): boolean {
  return engineKindOf(provider) === 'acp';
}

export function providerOfKeyVariable(name: string): AccountProvider | undefined {
  const variable = keyVariables.find((known) => known === name);
  return variable && providerKeyVariables[variable];
}

/** The name of each coding CLI's program. */
export const cliPrograms: Record<CliProvider, string> = {
  codex: 'codex',
  claude: 'claude',
  'gemini-cli': 'gemini',
  antigravity: 'agy',
  copilot: 'copilot',
  'kimi-cli': 'kimi',
  'grok-cli': 'grok',
};
