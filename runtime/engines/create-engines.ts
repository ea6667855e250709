import type { EngineKind } from '../../common/models/providers.ts';
import { modelFetch } from '../net/outgoing/model-fetch.ts';
import type { Services } from '../services.ts';
import { AcpEngine } from './acp/acp-engine.ts';
import { AnthropicEngine } from './api/anthropic/anthropic-engine.ts';
import type { ApiEngineOptions } from './api/api-engine.ts';
import { CompatibleEngine } from './api/compatible/compatible-engine.ts';
import { OpenAiEngine } from './api/openai/openai-engine.ts';
import { createClaudeEngine } from './claude/claude-engine.ts';
import { createCodexEngine } from './codex/codex-engine.ts';
import type { Engine, EngineCaps } from './contract/engine.ts';
import { EngineRegistry } from './engine-registry.ts';
import { FakeEngine } from './fake/fake-engine.ts';

/** Each says whether its agent has tools of its own: what tools are offered, and a turn's folder, go by that. */
interface RealEngine extends Engine {
  readonly caps: EngineCaps & { ownTools: EngineCaps['ownTools'] };
}

export function createEngines(services: Services, { fake }: { fake: boolean }): EngineRegistry {
  const { outside, clock } = services;
  const api: ApiEngineOptions = {
    apiKey: async (account) => services.accounts.apiKey(account),
    fetch: modelFetch(outside),
    clock,
  };
  const factories = {
    codex: () => createCodexEngine(services),
    claude: () => createClaudeEngine(services),
    openai: () => new OpenAiEngine(api),
    anthropic: () => new AnthropicEngine(api),
    compatible: () => new CompatibleEngine(api, outside.addresses),
    acp: () => new AcpEngine(services),
    ...(fake && { fake: () => new FakeEngine(undefined, outside.env) }),
  } satisfies Record<EngineKind, () => RealEngine>;
  return new EngineRegistry(factories, {
    masker: () => (text) => services.security.redact(text),
    failed: ({ account, model }, error) => services.catalog.hearRefusal(account, model, error),
  });
}
