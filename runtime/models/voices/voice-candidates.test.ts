import { expect, test, vi } from 'vitest';
import { routingForUse } from '../../../common/models/routing-for-use.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount } from '../accounts/account.test-support.ts';
import { pickedVoice, voiceCandidates } from './voice-candidates.ts';
import { autoVoice, offeredVoices } from './voice-offers.ts';

const off = 'realtime voice is off (pick its account for Voice conversation in Settings › Models)';
const otherOne = 'the Voice use routes to the other one';
const noPlan = 'turn on "Live voice with my ChatGPT plan" on your ChatGPT account';
const openAi = anAccount({ id: 'one' });
const google = anAccount({ id: 'gem', provider: 'google' });
const plan = anAccount({
  id: 'plan',
  provider: 'codex',
  auth: 'cli',
  plan: 'plus',
  home: '/home/codex',
  planVoice: true,
});

interface Company {
  accounts?: Account[];
  voice?: object;
  routing?: object;
  listed?: [provider: string, model: string][];
  open?: Parameters<typeof voiceCandidates>[1];
}

/** Each voice with the model that it would run, or why it cannot, in the order in which they are tried. */
async function offers({ accounts = [], voice, routing, listed = [], open = [] }: Company) {
  const services = await testServices();
  for (const account of accounts) services.accounts.save(account);
  services.settings.update({ voice: { realtime: 'auto', ...voice }, routing: { allowPaidFallback: true, ...routing } });
  const models = listed.map(([provider, model]) => ({
    provider,
    model,
    name: model,
    available: true,
    accounts: [],
    caps: {},
  }));
  vi.spyOn(services.catalog, 'list').mockReturnValue(models as unknown as CatalogModel[]);
  const candidates = voiceCandidates(services, open);
  return {
    auto: autoVoice(candidates),
    expected: offeredVoices(candidates, pickedVoice(services)).expected,
    offers: Object.fromEntries(
      candidates.map(({ offer, account }) => [offer.id, offer.why ?? [account?.id, offer.model]]),
    ),
  };
}

test('whoever does what a voice that is off asks for can call with it', async () => {
  const services = await testServices();
  services.accounts.save(openAi);
  services.settings.update({ routing: { allowPaidFallback: true } });
  const why = () => voiceCandidates(services, []).find(({ offer }) => offer.id === 'gpt-realtime')?.offer.why;
  expect(why()).toBe(off);
  services.settings.update(routingForUse('voice', 'openai:gpt-realtime-2.1', []) as SettingsPatch);
  expect(why()).toBeUndefined();
});

test.each<[string, Company, object, string?]>([
  [
    'nothing is connected',
    {},
    {
      'codex-live': noPlan,
      'gpt-live': 'needs an OpenAI API key',
      'gpt-realtime': 'needs an OpenAI API key',
      'gemini-live': 'needs a Google API key',
    },
    'talker',
  ],
  [
    'realtime voices are off',
    { accounts: [openAi], voice: { realtime: 'off' } },
    { 'gpt-live': off, 'gpt-realtime': off, 'gemini-live': off },
    'talker',
  ],
  [
    'a key that may not be billed',
    { accounts: [openAi], routing: { allowPaidFallback: false } },
    { 'gpt-live': 'paid use is off', 'gpt-realtime': 'paid use is off', 'gemini-live': 'needs a Google API key' },
    'talker',
  ],
  [
    'a Google key, and its newest model that does not think',
    {
      accounts: [google],
      listed: ['gemini-3-live', 'gemini-live-4-thinking', 'gemini-4-live'].map((name) => ['google', name]),
    },
    { 'gpt-realtime': 'needs an OpenAI API key', 'gemini-live': ['gem', 'gemini-4-live'] },
    'gemini-live',
  ],
  [
    'two keys and a pinned model',
    { accounts: [anAccount({ id: 'two', priority: 1 }), openAi, google], routing: { voice: 'openai:gpt-realtime-9' } },
    { 'gpt-live': ['one', 'gpt-live-1.1'], 'gpt-realtime': ['one', 'gpt-realtime-9'], 'gemini-live': otherOne },
    'gpt-realtime',
  ],
  [
    'speech of this PC',
    { accounts: [openAi, plan], routing: { voice: 'local' } },
    { 'gpt-realtime': 'the Voice use routes elsewhere', 'gemini-live': 'needs a Google API key' },
    'talker',
  ],
  ['a plan', { accounts: [plan] }, { 'codex-live': ['plan', 'gpt-live-1.1-codex'] }, 'codex-live'],
  [
    'a plan that speaks in two calls',
    { accounts: [plan], open: new Array(2).fill({ offer: { id: 'codex-live' }, account: plan }) },
    { 'codex-live': '2 calls already run on this login' },
    'talker',
  ],
  [
    'a plan that waits',
    { accounts: [{ ...plan, coolingUntil: Date.UTC(2026, 2, 2, 9) + hourMs }] },
    { 'codex-live': expect.stringMatching(/^cooling until \d\d:00$/) },
  ],
  [
    'accounts that are there and cannot run',
    {
      accounts: [
        { ...plan, label: 'Plus', state: 'needs_login' },
        { ...openAi, label: 'Key', state: 'needs_login' },
        { ...google, label: 'Gem', enabled: false },
      ],
    },
    {
      'codex-live': 'sign in to its account again in Settings › Models',
      'gpt-live': 'its key was refused',
      'gpt-realtime': 'its key was refused',
      'gemini-live': 'its account is switched off in Settings › Models',
    },
    'talker',
  ],
  ['a voice that was chosen', { accounts: [openAi], voice: { engine: 'gpt-realtime' } }, {}, 'gpt-realtime'],
  ['a chosen voice that cannot run', { accounts: [openAi], voice: { engine: 'gemini-live' } }, {}, 'gpt-live'],
])('%s', async (_, company, expected, auto) => {
  const found = await offers(company);
  expect(found.offers).toMatchObject({ ...expected, talker: [undefined, 'talker'] });
  if (auto) expect(found.auto).toBe(auto);
});

test.each<[string, Company, string | undefined]>([
  ['nothing', {}, undefined],
  ['a key', { accounts: [google] }, 'gemini-live'],
  ['a key that was refused', { accounts: [{ ...google, state: 'needs_login' }] }, 'gemini-live'],
  ['a key that is switched off', { accounts: [{ ...google, enabled: false }] }, undefined],
  ['a picked voice that cannot run', { accounts: [openAi], voice: { engine: 'gemini-live' } }, 'gemini-live'],
  ['the free one, picked', { accounts: [openAi], voice: { engine: 'talker' } }, undefined],
])('a call misses the live voice that should speak: with %s', async (_, company, expected) => {
  expect((await offers(company)).expected).toBe(expected);
});
