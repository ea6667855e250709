import { expect, onTestFinished, test, vi } from 'vitest';
import type { Account } from '../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../common/records/catalog-model.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { anAccount } from '../accounts/account.test-support.ts';
import { refusedModel } from '../http/refused-model.ts';
import { ModelCatalog } from './model-catalog.ts';

type Listing = string[] | (() => Promise<string[]>);

/** A started catalog over engines that list what `offers` holds for an account. */
async function catalogOver(offers: Record<string, Listing>) {
  const services = await testServices();
  const asked: string[] = [];
  const listModels = async ({ id }: Account) => {
    asked.push(id);
    const offer = offers[id] ?? [];
    return (typeof offer === 'function' ? await offer() : offer).map((model) => ({ model, name: model, efforts: [] }));
  };
  const engine = { listModels, checkAccount: async () => ({ state: 'ok' }) };
  Object.assign(services, { engines: { has: (id: string) => id !== 'fake', get: () => engine } });
  const { catalog, accounts, bus } = services;
  const updates: CatalogModel[][] = [];
  bus.on('models.updated', (models) => updates.push(models));
  catalog.start();
  const save = (fields: Partial<Account>) => {
    accounts.save(anAccount(fields));
    return catalog.flush();
  };
  return { services, catalog, asked, updates, save, ids: () => catalog.list().map(({ id }) => id) };
}

test('the catalog follows its accounts, newest of each family first, and tells only of changes', async () => {
  const { services, catalog, asked, updates, save, ids } = await catalogOver({
    a: ['whisper-1', 'gpt-5.1', 'gpt-5-mini', 'llama-guard-4', 'gpt-5.1'],
    b: ['gpt-5.1', 'gpt-5.2'],
  });
  await save({ id: 'a' });
  await save({ id: 'b' });
  expect(ids()).toEqual(['openai:gpt-5.2', 'openai:gpt-5-mini', 'openai:gpt-5.1', 'openai:whisper-1']);
  expect(catalog.get('openai:gpt-5.1')).toMatchObject({ accounts: ['a', 'b'], newer: 'openai:gpt-5.2' });

  await save({ id: 'a', label: 'Renamed' });
  expect([asked, updates.length]).toEqual([['a', 'b'], 2]);
  await save({ id: 'b', enabled: false });
  expect(catalog.list().map(({ available }) => available)).toEqual([false, true, true, true]);
  expect(catalog.index().resolveModel('GPT 5.2')).toBe('GPT-5.2 has no usable account right now.');

  // Read back from its table, it is the same catalog.
  await new ModelCatalog(services, { feeds: false }).refresh();
  expect(updates).toHaveLength(3);

  await services.accounts.remove('a');
  await catalog.flush();
  expect(ids()).toEqual(['openai:gpt-5.2', 'openai:gpt-5.1']);
});

test('a listing that fails or hangs leaves the last one, and full refreshes keep their distance', async () => {
  const offers: Record<string, Listing> = { a: ['m'] };
  const { services, catalog, asked, save, ids } = await catalogOver(offers);
  await save({ id: 'a' });
  offers.a = () => Promise.reject(new Error('down'));
  await catalog.refresh();
  services.clock.advance(9 * minuteMs);
  await catalog.refresh();
  expect(asked).toHaveLength(2);

  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  offers.a = () => new Promise(() => {});
  await Promise.all([catalog.refresh({ force: true }), vi.advanceTimersByTimeAsync(15_000)]);
  expect(ids()).toEqual(['openai:m']);
  const failures = services.log.entries.filter(({ message }) => message === 'model list failed');
  expect(failures.map(({ fields }) => fields?.error)).toEqual(['down', 'model list timed out']);
});

test('coding CLIs are listed one after another, and nothing is written after the stop', async () => {
  let answer = (_: string[]) => {};
  const { services, catalog, asked, ids } = await catalogOver({
    one: () => new Promise((resolve) => (answer = resolve)),
  });
  for (const id of ['one', 'two']) services.accounts.save(anAccount({ id, provider: 'codex', auth: 'cli' }));
  const refreshing = catalog.refresh();
  await vi.waitUntil(() => asked.length > 0);
  catalog.stop();
  answer(['late']);
  await refreshing;
  expect([asked, ids(), services.kv.list('catalog')]).toEqual([['one'], [], []]);
});

test.each<[string, (company: Awaited<ReturnType<typeof catalogOver>>, offers: Record<string, Listing>) => unknown]>([
  ['its account gets another key', ({ save }) => save({ id: 'a', secretId: 'another' })],
  ['the person asks again', ({ catalog }) => catalog.askAgain()],
  [
    'its list names it anew',
    async ({ catalog }, offers) => {
      offers.a = ['other'];
      await catalog.look('all');
      catalog.askAgain('nobody');
      offers.a = ['other', 'm'];
      await catalog.look('all');
    },
  ],
  [
    'a day has passed',
    ({ catalog, services }) => {
      services.clock.advance(dayMs);
      return catalog.refresh();
    },
  ],
])('a refused model is left out for that account alone, until %s', async (_, end) => {
  const offers: Record<string, Listing> = { a: ['m', 'other'], b: ['m'] };
  const company = await catalogOver(offers);
  const { catalog, services, asked, save } = company;
  for (const id of ['a', 'b']) await save({ id });
  const serving = () => {
    const model = catalog.get('openai:m')!;
    return services.accounts.list().flatMap((account) => (accountServes(account, model) ? account.id : []));
  };
  asked.length = 0;
  catalog.hearRefusal(services.accounts.require('a'), 'm', refusedModel('not for this key'));
  expect(serving()).toEqual(['b']);
  await catalog.flush();
  expect([serving(), asked]).toEqual([['b'], ['a']]);
  await end(company, offers);
  await catalog.flush();
  expect(serving()).toEqual(['a', 'b']);
});

test('a connection has ids of its own, and the models that the settings name for it', async () => {
  const { services, catalog, save } = await catalogOver({ lab: ['listed'], judge: ['never asked'] });
  services.settings.update({
    providers: {
      lab: { url: 'https://lab.example/v1', models: [{ id: 'voice-1', uses: ['speech'] }] },
      judge: { url: 'https://judge.example', protocol: 'decision', models: ['j1'] },
    },
    routing: { work: 'lab:image-reader' },
  });
  await save({ id: 'media', provider: 'fal' });

  expect(catalog.get('compatible:listed')).toMatchObject({ id: 'lab:listed', tier: 'strong', source: 'lab' });
  expect(catalog.get('lab:image-reader')).toMatchObject({ caps: { uses: ['work', 'decision'] }, strengths: {} });
  expect(catalog.get('lab:voice-1')).toMatchObject({ functions: ['tts'], strengths: { coding: -1 } });
  expect(catalog.get('judge:j1')).toMatchObject({ engine: 'compatible', caps: { uses: ['decision'] } });
  expect(catalog.list().filter(({ provider }) => provider === 'fal')).toHaveLength(4);
});
