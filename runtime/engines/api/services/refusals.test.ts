import { expect, test } from 'vitest';
import { type AccountProvider, isAccountProvider } from '../../../../common/models/providers.ts';
import type { Service } from '../../../../fakes/model-server/services/service.ts';
import { type ServiceName, services } from '../../../../fakes/model-server/services/services.ts';
import { apiTurns } from '../api-turn.test-support.ts';

const providers: Partial<Record<ServiceName, AccountProvider>> = {
  openaiUnverified: 'openai',
  gemini: 'google',
  groqFree: 'groq',
  vllmWithoutTools: 'vllm',
};

/** What the person can do, or what happens by itself. */
const help =
  /Retry|[Cc]hoose another model|Choose a paid plan|Fix: |Add a working key|nother model goes on, where there is one|usage limit|Check model permissions|was cut off|HTTP 502/;

test.each(Object.keys(services) as ServiceName[])('whatever %s refuses, the person reads what helps', async (name) => {
  const service: Service = services[name];
  const provider = providers[name] ?? (isAccountProvider(name) ? name : 'compatible');
  const { server, run } = await apiTurns(provider, { service: name });
  const [first] = service.models;
  const model = typeof first === 'string' ? first : first?.id;
  const refusals = [
    ...service.rules.map(({ refusal }) => refusal),
    service.noModel(`${model}`),
    ...Object.values(service.troubles ?? {}),
  ];
  for (const refusal of service.badKey ? [...refusals, service.badKey] : refusals) {
    server.respond = () => refusal;
    const { error } = await run({ model, tools: [] });
    expect(error?.message, JSON.stringify(refusal)).toMatch(help);
  }
});
