import type { JsonObject } from '../../../../common/json.ts';
import type { Addresses } from '../../../outside/addresses.ts';
import type { EngineRequest } from '../../contract/engine-request.ts';
import { nineSigns } from './call-ids.ts';
import { callSignatures, reasoningContent, reasoningDetails, type ThoughtForm } from './kept-thoughts.ts';

/** What a service wants, or can do, beyond the common protocol of chat completions. */
export interface ServiceRules {
  /** How the thoughts behind calls go back. A service without it refuses the fields of the others. */
  thoughts?: ThoughtForm;
  /** Makes the id of a call that others made into one that it takes. */
  callId?(id: string): string;
  /** Person and model speak in turn: no two user messages in a row, and none behind results. */
  alternates?: boolean;
  /** What it wants in every request. */
  fields?(request: EngineRequest): JsonObject;
  /** A path that proves the key, since its listing is open to anybody. */
  keyPath?: string;
  /** Sound goes in a `file` part. */
  audioAsFile?: boolean;
}

interface Service extends ServiceRules {
  /** Where it is, for a service that accounts reach as a custom server. */
  host?: ServiceHost;
  /** Its own models. Behind an address that nobody knows, they tell whose rules hold. */
  models?: RegExp;
}

type ServiceHost = 'openRouterApi' | 'vercelAiGateway' | 'mistralApi' | 'moonshotApi' | 'qwenApi';

export type ServiceHosts = Pick<Addresses, ServiceHost>;

/**
 * By the account's provider, or a name of their own; with the page of the service's documentation that says so. What
 * models take besides stands in `compatibleTemperature`.
 */
const services: Record<string, Service> = {
  // Gemini API, "Thought signatures".
  google: { models: /(?:^|\/)gemini-/, thoughts: callSignatures },
  // "Preserving reasoning blocks" and "Prompt caching".
  openrouter: {
    host: 'openRouterApi',
    thoughts: reasoningDetails,
    keyPath: '/key',
    fields: ({ model }) => ({
      usage: { include: true },
      // The other makers' caches need no mark.
      cache_control: model.startsWith('anthropic/') ? { type: 'ephemeral' } : undefined,
    }),
  },
  // "Thinking mode": in all later requests, not only within the turn.
  deepseek: { models: /deepseek/, thoughts: reasoningContent },
  kimi: { host: 'moonshotApi', models: /kimi/, thoughts: reasoningContent },
  qwen: { host: 'qwenApi', thoughts: reasoningContent },
  // Told by its refusals: "must be a-z, A-Z, 0-9, with a length of 9", "Unexpected role 'user' after role 'tool'".
  mistral: {
    host: 'mistralApi',
    models: /mi[sx]tral|ministral|magistral|codestral|devstral|pixtral/,
    callId: nineSigns,
    alternates: true,
    fields: countsUnasked,
  },
  groq: { fields: countsUnasked },
  xai: {},
  vercel: { host: 'vercelAiGateway', thoughts: reasoningDetails, audioAsFile: true },
  // Many of the templates that local models come with raise "conversation roles must alternate".
  ollama: {
    alternates: true,
    fields: ({ effort }) => ({ reasoning_effort: effort === 'none' ? effort : undefined }),
  },
  lmstudio: { alternates: true },
  llamacpp: { alternates: true },
  vllm: { alternates: true },
};

/** Its streams always say what they cost, and its clients have no field to ask for it. */
function countsUnasked(): JsonObject {
  return { stream_options: undefined };
}

/** The rules for a model behind an address. Those that come from a model's template hold wherever it runs. */
export function rulesFor(
  { provider, baseUrl, model = '' }: { provider: string; baseUrl: string; model?: string },
  hosts: ServiceHosts,
): ServiceRules {
  const all = Object.values(services);
  const name = model.toLowerCase();
  const service = services[provider] ?? all.find(({ host }) => host && isOnHost(baseUrl, hosts[host]));
  const { thoughts, callId, alternates } = all.find(({ models }) => models?.test(name)) ?? {};
  return service ? { callId, alternates, ...service } : { thoughts, callId, alternates: true };
}

/** Subdomains count. */
function isOnHost(url: string, service: string): boolean {
  return `.${new URL(url).host}`.endsWith(`.${new URL(service).host}`);
}
