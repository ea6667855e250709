import { setTimeout as sleep } from 'node:timers/promises';
import { providerEntry } from '../../common/models/provider-catalog.ts';
import { type AccountProvider, engineKindOf, isAccountProvider } from '../../common/models/providers.ts';
import type { WireName } from '../../fakes/model-server/model-request.ts';
import type { ModelServer } from '../../fakes/model-server/model-server.ts';
import type { RuntimeProcess } from './runtime-process.ts';
import { providerOfWire } from './test-model-server.ts';
/** The model that the scripted server lists on each wire. The shipped priors know the prices of all three. */
export const modelOfWire = { messages: 'claude-sonnet-4-5', responses: 'gpt-5', chat: 'gpt-5' } as const;

/** Connects a scripted model server as an account with a key, and allows the paid use that a key means. */
export async function connectScriptedModel(
  runtime: Pick<RuntimeProcess, 'call'>,
  server: Pick<ModelServer, 'baseUrl' | 'key'>,
  on: WireName | AccountProvider = 'chat',
): Promise<string> {
  const { baseUrl, key: apiKey } = server;
  await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  const provider = isAccountProvider(on) ? on : providerOfWire[on];
  const id = await connect(runtime, { provider, baseUrl, apiKey });
  for (let tries = 0; tries < 600; tries++) {
    const models = await runtime.call('models.list');
    if (models.some(({ available, accounts }) => available && accounts.includes(id))) return id;
    await sleep(50);
  }
  throw new Error('The scripted model was never listed.');
}

async function connect(
  runtime: Pick<RuntimeProcess, 'call'>,
  { provider, baseUrl, apiKey }: { provider: AccountProvider; baseUrl: string; apiKey?: string },
): Promise<string> {
  const isKnown = providerEntry(provider)?.kind === 'api' && engineKindOf(provider) === 'compatible';
  if (!isKnown || !apiKey) return (await runtime.call('accounts.add', { provider, baseUrl, apiKey })).id;
  // At another address than its own, only the entry's name says which service it is.
  const { id } = await runtime.call('secrets.save', { label: `${provider} key`, kind: 'password', value: apiKey });
  await runtime.call('settings.update', { providers: { [provider]: { url: baseUrl, key: `secret://${id}` } } });
  return provider;
}
