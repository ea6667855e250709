interface ProviderCatalogEntry {
  id: string;
  name: string;
  /** The provider of the account that it creates. */
  provider: string;
  kind: 'api' | 'media' | 'local';
  /** Empty where the person has to name the server. */
  base: string;
}

type CatalogRow = [id: string, name: string, provider: string, kind: ProviderCatalogEntry['kind'], base: string];

const rows: CatalogRow[] = [
  ['openai', 'OpenAI', 'openai', 'api', 'https://api.openai.com/v1'],
  ['anthropic', 'Anthropic', 'anthropic', 'api', 'https://api.anthropic.com/v1'],
  ['google', 'Google Gemini', 'google', 'api', 'https://generativelanguage.googleapis.com/v1beta/openai'],
  ['openrouter', 'OpenRouter', 'openrouter', 'api', 'https://openrouter.ai/api/v1'],
  ['deepinfra', 'DeepInfra', 'compatible', 'api', 'https://api.deepinfra.com/v1/openai'],
  ['groq', 'Groq', 'groq', 'api', 'https://api.groq.com/openai/v1'],
  ['mistral', 'Mistral', 'compatible', 'api', 'https://api.mistral.ai/v1'],
  ['xai', 'xAI', 'xai', 'api', 'https://api.x.ai/v1'],
  ['deepseek', 'DeepSeek', 'deepseek', 'api', 'https://api.deepseek.com/v1'],
  ['moonshot', 'Kimi (Moonshot)', 'compatible', 'api', 'https://api.moonshot.ai/v1'],
  ['qwen', 'Qwen (DashScope)', 'compatible', 'api', 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1'],
  ['elevenlabs', 'ElevenLabs', 'elevenlabs', 'media', 'https://api.elevenlabs.io/v1'],
  ['fal', 'fal.ai', 'fal', 'media', 'https://queue.fal.run'],
  ['other', 'Other', 'compatible', 'api', ''],
  ['ollama', 'Ollama', 'ollama', 'local', 'http://127.0.0.1:11434/v1'],
  ['lmstudio', 'LM Studio', 'lmstudio', 'local', 'http://127.0.0.1:1234/v1'],
  ['llamacpp', 'llama.cpp', 'llamacpp', 'local', 'http://127.0.0.1:8080/v1'],
  ['vllm', 'vLLM', 'vllm', 'local', 'http://127.0.0.1:8000/v1'],
];

export const providerCatalog: readonly ProviderCatalogEntry[] = rows.map(([id, name, provider, kind, base]) => ({
  id,
  name,
  provider,
  kind,
  base,
}));

export function providerEntry(id: string): ProviderCatalogEntry | undefined {
  return providerCatalog.find((entry) => entry.id === id);
}

/** "openai-2" is a second connection to "openai". */
export function entryForConnectionId(id: string): ProviderCatalogEntry | undefined {
  const entry = providerEntry(id) ?? providerEntry(id.replace(/-\d+$/, ''));
  return entry?.base ? entry : undefined;
}

export function providerByBaseUrl(url: string): ProviderCatalogEntry | undefined {
  const entry = entryAt(url);
  return entry?.kind === 'local' ? undefined : entry;
}

export function localServerByUrl(url: string): ProviderCatalogEntry | undefined {
  const entry = entryAt(url);
  return entry?.kind === 'local' ? entry : undefined;
}

/** Stops at an "@", so an address with credentials never passes for a known host. */
export function urlAuthority(url: string): string | undefined {
  return /^https?:\/\/([^/?#@\s]+)/i.exec(url.trim())?.[1]?.toLowerCase();
}

function entryAt(url: string): ProviderCatalogEntry | undefined {
  const authority = urlAuthority(url);
  return authority ? providerCatalog.find(({ base }) => urlAuthority(base) === authority) : undefined;
}
