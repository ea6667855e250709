import { expect, test } from 'vitest';
import type { Account } from '../../../common/records/account.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';
import { anAccount } from '../accounts/account.test-support.ts';
import { embeddingRoute } from './embedding-route.ts';

const [words, chat] = ['words-embed:latest', 'chat'];

test.each([
  ['the server at home that lists the model', { listed: words, home: true }, 'home'],
  ['no other server while that one is off', { listed: chat, home: false }, undefined],
  ['no server elsewhere that has the model, too', { listed: words, home: false }, undefined],
])('the texts for search by meaning go to %s', async (_, { listed, home }, expected) => {
  const lists = new Map([
    ['home', words],
    ['cloud', listed],
  ]);
  const listModels = async ({ id }: Account) =>
    [lists.get(id) ?? chat].map((model) => ({ model, name: model, efforts: [] }));
  const { services } = await testTurns({ engine: { listModels } });
  const save = (id: string, baseUrl: string) =>
    services.accounts.save(anAccount({ id, label: id, provider: 'compatible', auth: 'none', baseUrl }));
  save('cloud', 'https://cloud.example/v1');
  save('home', 'http://127.0.0.1:9/v1');
  services.settings.update({ routing: { embeddings: `compatible:${words}`, allowPaidFallback: true } });
  await services.catalog.refresh({ force: true });
  services.accounts.update('home', { enabled: home });
  await services.catalog.refresh({ force: true });
  const route = embeddingRoute(services, true);
  expect(route?.kind === 'http' ? route.accountId : route).toBe(expected);
});
