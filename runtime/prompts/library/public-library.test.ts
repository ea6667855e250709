import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { standInSite } from '../../../tests/support/stand-in-site.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { verifiedSkillText } from './entry-files.ts';
import { rateReminder } from './library-uses.ts';
import { searchLibrary, wordRarity } from './search-library.ts';

const hash = sha256Hex('The text');
const entry = (id: string, more = {}) => ({ id, kind: 'skill', hash, ...more });

function published(entries: object[]) {
  const packed = gzipSync(JSON.stringify({ v: 1, entries }));
  const meta = { v: 1, sha256: sha256Hex(packed), bytes: packed.length };
  return { '/catalog-meta.json': JSON.stringify(meta), '/catalog.json.gz': packed };
}

async function libraryOf(entries: object[]) {
  const site = await standInSite(published(entries));
  const services = await testServices({}, { TAMSEL_LIBRARY_URL: site.url, TAMSEL_GITHUB_RAW: site.url });
  mkdirSync(join(services.paths.data, 'library'));
  writeFileSync(join(services.paths.data, 'library/catalog.sqlite'), 'A damaged file, which is made anew.');
  expect(await services.library.ensureCatalog()).toMatchObject({ ok: true });
  const found = (query: string, options = {}) =>
    searchLibrary(services, query, options).hits.map((hit) => hit.entry.id);
  return { site, services, found };
}

test('a search matches word starts, weighs ratings, and leaves out what the catalogue should not hold', async () => {
  const { found, services } = await libraryOf([
    entry('plain', { name: 'replaced' }),
    entry('plain', { name: 'pdfs good' }),
    entry('rated', { name: 'pdfs go', stars: 25, votes: 5, files: ['run.sh'], repo: 'o/r', commit: 'abcdef0' }),
    entry('..'),
    entry('escaping', { repo: '../r', commit: 'abcdef0' }),
    entry('shouting', { hash: hash.toUpperCase() }),
  ]);
  expect([found('PDF'), found('go "'), found('replaced'), found('für the')]).toEqual([
    ['rated', 'plain'],
    ['rated'],
    [],
    ['rated', 'plain'],
  ]);
  expect([found('pdf', { noScripts: true }), found('pdf', { limit: 1, page: 2 })]).toEqual([['plain'], ['plain']]);
  expect(wordRarity(services, ['pdf', 'go'])).toEqual([0.01, Math.log(3 / 2) + 0.01]);
  expect(services.library.store().repoCounts(['o/r', ''])).toEqual(new Map([['o/r', 1]]));
});

test('an unchanged catalogue is not fetched again, and a broken one leaves the old rows', async () => {
  const { site, services, found } = await libraryOf([entry('old')]);
  expect(await services.library.syncNow()).toEqual({ ok: true, rows: 1, changed: false });
  expect(site.requests.filter(({ path }) => path.endsWith('.gz'))).toHaveLength(1);
  site.pages['/catalog-meta.json'] = published([entry('new')])['/catalog-meta.json'];
  expect(await services.library.syncNow()).toMatchObject({
    error: expect.stringContaining('does not match'),
    retryInMs: 60_000,
  });
  expect(await services.library.syncNow()).toMatchObject({ retryInMs: 120_000 });
  expect(found('')).toEqual(['old']);
});

test('an agent builds on an entry: its documents come along, and a changed text is noticed', async () => {
  const { site, services } = await libraryOf([
    entry('pdf', { repo: 'o/r', commit: 'abcdef0', files: ['a.md', 'b.py'] }),
  ]);
  Object.assign(site.pages, { '/o/r/abcdef0/a.md': 'A', '/o/r/abcdef0/SKILL.md': 'The\r\n text\n' });
  const { id } = services.agents.create({ name: 'Ben', createdBy: humanId });
  const { text } = await toolsOf(services, id)('skills.save', { name: 'my-pdf', body: 'Mine', from: 'pdf' });
  const leftOut = [{ file: 'b.py', why: 'script' }];
  expect(JSON.parse(text)).toMatchObject({
    derivedFrom: `library:pdf@${hash.slice(0, 12)}`,
    carried: ['a.md'],
    leftOut,
  });
  expect([rateReminder(services, id), rateReminder(services, id)]).toEqual([
    expect.stringContaining('skill pdf on'),
    '',
  ]);

  const pdf = (await services.library.entry('pdf'))!;
  await verifiedSkillText(services, pdf);
  site.pages['/o/r/abcdef0/SKILL.md'] = 'Another text';
  await expect(verifiedSkillText(services, pdf)).rejects.toThrow('changed at its source');
});
