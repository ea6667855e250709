import type { AccountProvider } from './providers.ts';

export interface ProviderCatalogEntry {
  /** Its accounts' entries in settings.json go by it, so it stays. */
  id: string;
  name: string;
  /**
   * The provider of the account that it creates: "compatible" for whatever speaks the usual chat completions. Only one of
   * its own is found by its key in the environment (`keyVariablesOf`).
   */
  provider: AccountProvider;
  kind: 'api' | 'media' | 'local';
  /** Empty where the person has to name the server. */
  base: string;
  /** Where the person creates a key. */
  keyPage?: string;
  note?: string;
}

export const hostedProviders: readonly ProviderCatalogEntry[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    provider: 'openai',
    kind: 'api',
    base: 'https://api.openai.com/v1',
    keyPage: 'https://platform.openai.com/api-keys',
    note: 'GPT models, images, transcription, realtime voice',
  },
  {
    id: 'anthropic',
    name: 'Anthropic',
    provider: 'anthropic',
    kind: 'api',
    base: 'https://api.anthropic.com/v1',
    keyPage: 'https://console.anthropic.com/settings/keys',
    note: 'Claude models, pay per use',
  },
  {
    id: 'google',
    name: 'Google Gemini',
    provider: 'google',
    kind: 'api',
    base: 'https://generativelanguage.googleapis.com/v1beta/openai',
    keyPage: 'https://aistudio.google.com/apikey',
    note: 'Gemini; images, video, music and speech; hears audio; realtime voice',
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    provider: 'openrouter',
    kind: 'api',
    base: 'https://openrouter.ai/api/v1',
    keyPage: 'https://openrouter.ai/settings/keys',
    note: 'Hundreds of models with one key',
  },
  {
    id: 'deepinfra',
    name: 'DeepInfra',
    provider: 'compatible',
    kind: 'api',
    base: 'https://api.deepinfra.com/v1/openai',
    keyPage: 'https://deepinfra.com/dash/api_keys',
    note: 'Open models at low prices',
  },
  {
    id: 'groq',
    name: 'Groq',
    provider: 'groq',
    kind: 'api',
    base: 'https://api.groq.com/openai/v1',
    keyPage: 'https://console.groq.com/keys',
    note: 'Very fast; free transcription (Whisper) with rate limits',
  },
  {
    id: 'mistral',
    name: 'Mistral',
    provider: 'compatible',
    kind: 'api',
    base: 'https://api.mistral.ai/v1',
    keyPage: 'https://console.mistral.ai/api-keys',
    note: 'Mistral models',
  },
  {
    id: 'xai',
    name: 'xAI',
    provider: 'xai',
    kind: 'api',
    base: 'https://api.x.ai/v1',
    keyPage: 'https://console.x.ai',
    note: 'Grok models',
  },
  {
    id: 'deepseek',
    name: 'DeepSeek',
    provider: 'deepseek',
    kind: 'api',
    base: 'https://api.deepseek.com/v1',
    keyPage: 'https://platform.deepseek.com/api_keys',
    note: 'DeepSeek models',
  },
  {
    id: 'moonshot',
    name: 'Kimi (Moonshot)',
    provider: 'compatible',
    kind: 'api',
    base: 'https://api.moonshot.ai/v1',
    keyPage: 'https://platform.moonshot.ai/console/api-keys',
    note: 'Kimi models',
  },
  {
    id: 'qwen',
    name: 'Qwen (DashScope)',
    provider: 'compatible',
    kind: 'api',
    base: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
    note: 'Qwen models',
  },
  {
    id: 'elevenlabs',
    name: 'ElevenLabs',
    provider: 'elevenlabs',
    kind: 'media',
    base: 'https://api.elevenlabs.io/v1',
    keyPage: 'https://elevenlabs.io/app/settings/api-keys',
    note: 'Speech, music and sound effects (no chat)',
  },
  {
    id: 'fal',
    name: 'fal.ai',
    provider: 'fal',
    kind: 'media',
    base: 'https://queue.fal.run',
    keyPage: 'https://fal.ai/dashboard/keys',
    note: 'Video, music, sound effects and images (no chat)',
  },
  {
    id: 'other',
    name: 'Other',
    provider: 'compatible',
    kind: 'api',
    base: '',
    note: 'Any server: its URL and the protocol it speaks',
  },
];

export const localServers: readonly ProviderCatalogEntry[] = [
  { id: 'ollama', name: 'Ollama', provider: 'ollama', kind: 'local', base: 'http://127.0.0.1:11434/v1' },
  { id: 'lmstudio', name: 'LM Studio', provider: 'lmstudio', kind: 'local', base: 'http://127.0.0.1:1234/v1' },
  { id: 'llamacpp', name: 'llama.cpp', provider: 'llamacpp', kind: 'local', base: 'http://127.0.0.1:8080/v1' },
  { id: 'vllm', name: 'vLLM', provider: 'vllm', kind: 'local', base: 'http://127.0.0.1:8000/v1' },
];
