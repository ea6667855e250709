import type { Account } from '../../../common/records/account.ts';
import type { ModelServerOptions } from '../../../fakes/model-server/model-server.ts';
import { testModelServer } from '../../../tests/support/test-model-server.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { streamFetch } from '../../net/outgoing/stream-fetch.ts';
import { readAddresses } from '../../outside/addresses.ts';
import { jsonResult } from '../../tools/tool-result.ts';
import type { EngineEvent } from '../contract/engine-event.ts';
import type { EngineRequest } from '../contract/engine-request.ts';
import { AnthropicEngine } from './anthropic/anthropic-engine.ts';
import { CompatibleEngine } from './compatible/compatible-engine.ts';
import { OpenAiEngine } from './openai/openai-engine.ts';
import type { ServiceHosts } from './services/service-rules.ts';

const inputSchema = { type: 'object' } as const;
/** The services that an account reaches as a custom server. */
const hostOfService: Record<string, keyof ServiceHosts> = {
  kimi: 'moonshotApi',
  mistral: 'mistralApi',
  qwen: 'qwenApi',
};

/** An account of that provider on a scripted server, with its engine. The tools answer with their arguments. */
export async function apiTurns(provider: Account['provider'], serverOptions?: ModelServerOptions) {
  const server = await testModelServer(serverOptions);
  const account = anAccount({ provider, baseUrl: server.baseUrl });
  const state = { key: server.key, now: 0 };
  const host = hostOfService[serverOptions?.service ?? ''];
  const hosts = { ...readAddresses({ OSTREL_TEST_DATA: '1' }), ...(host && { [host]: server.origin }) };
  const options = { apiKey: async () => state.key, fetch: streamFetch, clock: { now: () => state.now } };
  const engine =
    provider === 'anthropic'
      ? new AnthropicEngine(options)
      : provider === 'openai'
        ? new OpenAiEngine(options)
        : new CompatibleEngine(options, hosts);
  const events: EngineEvent[] = [];
  const called: [name: string, args: unknown][] = [];
  const stopper = new AbortController();

  const run = (more: Partial<EngineRequest> = {}) =>
    engine.run({
      runId: 'run_1',
      agentId: 'ben',
      account,
      model: 'fake-model',
      effort: 'none',
      system: { stable: 'I am Ben.', volatile: 'It is noon.' },
      tools: ['chat.list', 'files.read'].map((name) => ({ name, description: `The tool ${name}.`, inputSchema })),
      input: [{ type: 'text', text: 'Hello' }],
      async callTool(name, args) {
        called.push([name, args]);
        return jsonResult(args);
      },
      cwd: '.',
      onEvent: (event) => void events.push(event),
      signal: stopper.signal,
      ...more,
    });
  const streamed = (type: 'text' | 'reasoning' = 'text') =>
    events.map((event) => (event.type === type ? event.delta : '')).join('');
  return { server, account, state, engine, events, called, run, streamed, stop: () => stopper.abort() };
}
