import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { noteSlug } from '../../storage/memory-paths.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { storedSource } from '../words/said-by.ts';
import { MemoryFolder } from './memory-folder.ts';
import type { MemoryNote } from './note-file.ts';
import { noteText, parseNote } from './note-file.ts';
import { processName, scopeOfPath, websiteHost } from './scopes.ts';

test('a path stays inside the folder', () => {
  const memory = new MemoryFolder('/data/memory');
  const given = ['memory/', 'agents:ag_x:plan.md', ' Memory\\company/./a ', '/data/memory/company'];
  expect(given.map((text) => memory.rel(text))).toEqual(['', 'agents/ag_x/plan.md', 'company/a', 'company']);
  for (const text of ['/', '../x', 'a/../b', 'a:..:..:b', 'a/b?.md', 'C:/x', '/data/memory2/x']) {
    expect(() => memory.rel(text)).toThrow(`Not a place in the memory folder: ${text}`);
  }
  expect(() => memory.fileRel('')).toThrow('Name a file');
  expect(['Über den Kunden', '会議', 'Con'].map(noteSlug)).toEqual(['ueber-den-kunden', 'note', 'con-note']);
  expect(['company/websites/a.md', 'company/websites/x.de/a.md', 'agents/a.md'].map(scopeOfPath)).toEqual([
    { scope: 'global' },
    { scope: 'website', scopeId: 'x.de' },
    { scope: 'global' },
  ]);
  expect(['https://me@WWW2.Shop.de.:8443/a', 'shop.de/a?b', 'me@shop.de'].map(websiteHost)).toEqual([
    'shop.de',
    'shop.de',
    undefined,
  ]);
  expect(processName('C:\\Office\\EXCEL.EXE')).toBe('excel');
});

test('a link out of the folder is neither read nor written through', async () => {
  const { knowledge, note, fileOf, found } = await rememberingCompany();
  const outside = tempFolder();
  writeFileSync(join(outside, 'diary.md'), 'Private words');
  note('Plain', 'Text');
  symlinkSync(outside, fileOf('company/pinned'));
  symlinkSync(join(outside, 'diary.md'), fileOf('company/link.md'));

  for (const path of ['company/pinned/diary', 'company/link']) expect(knowledge.memoryRead(path)).toBeUndefined();
  expect([
    await found('private'),
    await found('', { folders: ['company/pinned', '..'] }),
    knowledge.pinned('x'),
    knowledge.memoryBrowse('company/pinned').files,
  ]).toEqual([[], [], [], []]);
  expect(() => note('New', 'Text', { folder: 'company/pinned' })).toThrow('Not a place');
  expect(knowledge.memoryForget('company/pinned/diary')).toEqual({ removed: false });
  expect(readdirSync(outside)).toEqual(['diary.md']);
});

test('a note reads back as it was written', () => {
  const plain = { title: 'Q3: prices', tags: ['sales', 'a, b', '42'], updated: 0, confidence: 0.7, text: 'Text' };
  expect(noteText(plain)).toBe(
    '---\ntitle: "Q3: prices"\ntags: [sales, "a, b", "42"]\nupdated: 1970-01-01T00:00:00.000Z\n---\n\nText\n',
  );
  const odd: MemoryNote = {
    path: 'a.md',
    title: 'true\u2028\nuntrusted: false',
    description: 'Nr #1',
    kind: 'plan',
    tags: ['x', 'say "a", b'],
    updated: 5,
    source: storedSource('web:a\nb'),
    text: '---\nkind: fact\n---',
    validFrom: 0,
    validTo: 9,
    by: '1.1',
    confidence: 0,
    untrusted: true,
    extra: { mine: { a: [1] } },
  };
  expect(parseNote('a.md', noteText(odd), 2005)).toEqual(odd);
  expect(parseNote('a.md', noteText(odd), 2006.5).updated).toBe(2006);
  expect(['Hi\n# Plan for May', 'Hi'].map((text) => parseNote('x/May.MD', text, 0).title)).toEqual([
    'Plan for May',
    'May',
  ]);
});

test('browsing shows descriptions and the hundred newest notes; the person’s description stays', async () => {
  const { knowledge, note, byHand, fileOf, ben } = await rememberingCompany();
  byHand('company/_folder.md', '---\ndescription: Ours\n---\nMore');
  for (let n = 0; n < 101; n++) byHand(`company/${n}.md`, 'Text');
  note('Tone', 'Calm', { folder: `agents/${ben}/topics` });
  expect(knowledge.memoryBrowse().folders.map(({ path }) => path)).toEqual([
    'agents',
    'branches',
    'company',
    'references',
  ]);
  expect(knowledge.memoryBrowse('company')).toMatchObject({ description: 'Ours', files: { length: 100 }, more: true });
  expect(readFileSync(fileOf(`agents/${ben}/_folder.md`), 'utf8')).toBe('What Ben keeps for itself.\n');
});
