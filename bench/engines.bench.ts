// The HTTP engines against the scripted model server, beside a client that only reads the same stream.
import { systemClock } from '../common/time/clock.ts';
import { ModelServer } from '../fakes/model-server/model-server.ts';
import { AnthropicEngine } from '../runtime/engines/api/anthropic/anthropic-engine.ts';
import { CompatibleEngine } from '../runtime/engines/api/compatible/compatible-engine.ts';
import { OpenAiEngine } from '../runtime/engines/api/openai/openai-engine.ts';
import type { Engine } from '../runtime/engines/contract/engine.ts';
import { anAccount } from '../runtime/models/accounts/account.test-support.ts';
import { streamFetch } from '../runtime/net/outgoing/stream-fetch.ts';
import { readAddresses } from '../runtime/outside/addresses.ts';
import { textResult } from '../runtime/tools/tool-result.ts';
import { medianTime, report } from './measure.ts';

const runs = 7;
const short = 25_000;

export async function run(): Promise<void> {
  const server = await ModelServer.start();
  const options = { apiKey: async () => server.key, fetch: streamFetch, clock: systemClock };
  const engines = [
    new AnthropicEngine(options),
    new OpenAiEngine(options),
    new CompatibleEngine(options, readAddresses({})),
  ];
  try {
    for (const engine of engines) {
      const timeFor = (length: number) => {
        server.respond = () => ({ text: 'x'.repeat(length), pieceLength: 4 });
        return medianTime(runs, () => turn(engine, server));
      };
      const value = await timeFor(10 * short);
      const label = `${engine.id}: an answer of 250,000 characters, 4 an event`;
      report(
        'ms',
        { label, value },
        { label: 'only reading it', value: await medianTime(runs, () => readAgain(server)) },
      );
      report('ms', { label, value }, { label: 'ten of 25,000', value: 10 * (await timeFor(short)) });
    }
  } finally {
    await server.close();
  }
}

async function turn(engine: Engine, server: ModelServer): Promise<void> {
  const { error } = await engine.run({
    runId: 'run',
    agentId: 'ben',
    account: anAccount({ baseUrl: server.baseUrl }),
    model: 'fake-model',
    effort: 'none',
    system: { stable: 'I am Ben.', volatile: '' },
    tools: [],
    input: [{ type: 'text', text: 'Hello' }],
    callTool: async () => textResult(''),
    cwd: '.',
    onEvent() {},
    signal: new AbortController().signal,
  });
  if (error) throw new Error(error.message);
}

async function readAgain({ origin, key, requests }: ModelServer): Promise<void> {
  const { path, raw } = requests.at(-1)!;
  const response = await fetch(origin + path, { method: 'POST', headers: { 'x-api-key': key! }, body: raw });
  await response.arrayBuffer();
}
