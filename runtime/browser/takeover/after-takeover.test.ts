import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { afterTakeover } from './after-takeover.ts';

test('a password that the person used for another site is kept for this one too, and once', async () => {
  const { services, mara } = await testCompany();
  const value = 'summer-2024';
  await services.secrets.save({ label: 'Films', kind: 'password', source: 'films.example', value });
  for (const host of ['bank.example', 'www.bank.example', 'films.example'])
    await afterTakeover(services, { agentId: mara, wake: false, reason: 'hand_back', passwords: [{ host, value }] });
  expect(services.secrets.list().map(({ label, source }) => [label, source])).toEqual([
    ['bank.example password', 'bank.example'],
    ['Films', 'films.example'],
  ]);
});
