import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../common/json.ts';
import { embeddingsAnswer } from '../fakes/model-server/embeddings.ts';
import { tinyModel, tinyModelHub } from '../runtime/memory/vectors/local/tiny-model.test-support.ts';
import type { RuntimeOptions } from './support/runtime-process.ts';
import { tempFolder } from './support/temp-folder.ts';
import { testModelServer } from './support/test-model-server.ts';
import { talk } from './turns/talk.ts';

/** The built runtime with two notes, and an agent that makes the tool calls which the test names. */
async function searchingCompany(options: Partial<RuntimeOptions> = {}) {
  const data = options.data ?? tempFolder();
  const notes = join(data, 'memory/company');
  const company = await talk({ ...options, data });
  const { page } = company;
  if (!options.data) {
    mkdirSync(notes, { recursive: true });
    writeFileSync(join(notes, 'parking.md'), '# Parking\nthe car stands in the garage');
    writeFileSync(join(notes, 'health.md'), '# Health\nour doctor comes on monday');
  }

  async function use(name: string, args: JsonObject): Promise<string> {
    const before = (await company.runs()).length;
    await company.say(`[[tool:${name} ${JSON.stringify(args)}]]`);
    await expect.poll(async () => (await company.runs())[before]?.status, { timeout: 30_000 }).toBe('done');
    const items = await page.call('runs.items', { runId: (await company.runs())[before]?.id });
    return JSON.stringify(items.findLast(({ kind }) => kind === 'tool_result')?.data);
  }
  return {
    ...company,
    notes,
    use,
    search: (query: string, place = 'memory') => use('vector.search', { query, in: [place], limit: 1 }),
    routing: (routing: JsonObject) => page.call('settings.update', { routing }),
  };
}

test('search answers with no model, a paid one, a failing, a slow and a changed one, and sends no secret', async () => {
  const { runtime, page, notes, use, search, routing } = await searchingCompany();
  const server = await testModelServer({ models: ['text-embedding-3-small'] });
  const sent = () => server.traffic.filter(({ path }) => path === '/v1/embeddings');
  const secret = 'Plum&Tiger?Oak>>77x';
  await page.call('secrets.save', { id: 'bank', label: 'Bank', kind: 'password', value: secret });
  writeFileSync(join(notes, 'bank.md'), `# Bank\nIt opens with ${secret}`);
  const folder = tempFolder();
  // One secret lies where the long line is cut; the other is saved only after its file was added.
  writeFileSync(join(folder, 'long.md'), `${'x '.repeat(895)}${secret} ${'y '.repeat(500)}`);
  writeFileSync(join(folder, 'march.md'), 'the invoice for March, Fig+Lynx-4410');
  expect(await use('vector.embed', { paths: [folder] })).toContain('Added 2,');
  await page.call('secrets.save', { id: 'shop', label: 'Shop', kind: 'password', value: 'Fig+Lynx-4410' });
  expect(await search('garage')).toMatch(/No embedding model is chosen.*parking\.md/);

  const { id } = await page.call('accounts.add', { provider: 'openai', baseUrl: server.baseUrl, apiKey: server.key });
  await routing({ embeddings: `${id}:text-embedding-3-small` });
  expect(await search('garage')).toMatch(/costs money and paid use is off.*parking\.md/);
  expect(sent()).toEqual([]);

  await routing({ allowPaidFallback: true });
  const findsByMeaning = async () => {
    await expect.poll(() => search('automobile')).toMatch(/1\.00 \S+parking\.md/);
    await expect.poll(() => search('bill', folder)).toMatch(/1\.00 \S+march\.md:1-1/);
  };
  server.embed = (body) => ({ ...embeddingsAnswer(body), usage: { total_tokens: 9, cost: 0.000_01 } });
  await findsByMeaning();
  expect(sent()[0]).toMatchObject({ key: server.key, body: { model: 'text-embedding-3-small', dimensions: 512 } });

  server.intercept = ({ body: { model } }) =>
    model === 'slow' ? { hang: true } : model === 'failing' ? { status: 500 } : undefined;
  for (const name of ['failing', 'changed', 'slow']) {
    await routing({ embeddings: `${id}:${name}` });
    if (name === 'changed') await findsByMeaning();
    else expect(await search('invoice', folder)).toMatch(/still loading or downloading.*march\.md/);
  }
  const texts = sent()
    .map(({ raw }) => raw)
    .join();
  expect(texts).toMatch(/secret:\/\/bank.*secret:\/\/shop/);
  expect(texts).not.toMatch(/Plum|77x|Lynx/);

  await routing({ embeddings: `${id}:changed` });
  expect(await runtime.stop()).toBe(0);
  rmSync(join(notes, 'health.md'));
  const before = sent().length;
  const again = await searchingCompany({ data: runtime.data });
  expect(await again.search('automobile')).toMatch(/1\.00 \S+parking\.md/);
  expect(
    sent()
      .slice(before)
      .map(({ body }) => body.input),
  ).toEqual([['automobile']]);
  again.runtime.withData((db) => {
    expect(db.all("SELECT snippet FROM vector_chunks WHERE snippet LIKE '%doctor%'")).toEqual([]);
    expect(db.all("SELECT ref FROM spend WHERE agent_id = 'embeddings'")).toContainEqual({ ref: 'embedding:changed' });
  });
}, 90_000);

test('the local model is downloaded and searches, keeps no device id, and a stop in mid-run ends cleanly', async () => {
  const hub = await tinyModelHub(tinyModel(2000));
  const home = tempFolder();
  const { runtime, page, use, search, routing } = await searchingCompany({ env: { ...hub.env, HOME: home } });
  const folder = tempFolder();
  writeFileSync(join(folder, 'long.md'), 'Über die Brücke fährt ein großer Wagen.\n'.repeat(10_000));
  await use('vector.embed', { paths: [folder] });

  await routing({ embeddings: 'local' });
  expect((await page.call('models.uses')).find(({ use }) => use === 'embeddings')).toMatchObject({ kind: 'this-pc' });
  // This is no word of a note, but is made of the same pieces.
  await expect.poll(() => search('ourdoctorcomesonmonday'), { timeout: 80_000 }).toMatch(/1\.00 \S+health\.md/);
  await search('Wagen', folder);
  expect(await runtime.stop()).toBe(0);
  expect(readdirSync(home, { recursive: true })).toEqual([]);
}, 120_000);
