import { anthropic } from './anthropic.ts';
import { deepseek } from './deepseek.ts';
import { gemini } from './gemini.ts';
import { groq, groqFree } from './groq.ts';
import { deepinfra, qwen, xai } from './hosted-services.ts';
import { kimi } from './kimi.ts';
import { llamacpp, lmstudio, ollama, vllm, vllmWithoutTools } from './local-servers.ts';
import { mistral } from './mistral.ts';
import { openai, openaiUnverified } from './openai.ts';
import { openrouter } from './openrouter.ts';
import type { Service } from './service.ts';

export const services = {
  anthropic,
  openai,
  openaiUnverified,
  gemini,
  openrouter,
  deepseek,
  kimi,
  mistral,
  groq,
  groqFree,
  xai,
  qwen,
  deepinfra,
  ollama,
  lmstudio,
  llamacpp,
  vllm,
  vllmWithoutTools,
} satisfies Record<string, Service>;

export type ServiceName = keyof typeof services;
