import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { afterTakeover } from './after-takeover.ts';
import { BrowserTakeovers, type TakeoverEnd } from './browser-takeovers.ts';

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

test('an agent goes on with its browser, also where its turn had neither chat nor task', async () => {
  const { services, mara, takeWakes } = await testCompany();
  const takeovers = new BrowserTakeovers(services.clock);
  const ends: TakeoverEnd[] = [];
  takeovers.onEnd((end) => ends.push(end));
  takeovers.start(mara);
  const { id: runId } = services.runs.start({ agentId: mara, trigger: 'schedule' });
  expect(() => takeovers.guard(mara, { runId })).toThrow('I am woken when they hand it back');
  takeovers.end(mara);
  for (const end of ends) await afterTakeover(services, end);
  expect(takeWakes(mara, 'The person handed my browser back')).toHaveLength(1);
});
