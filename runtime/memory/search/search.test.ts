import { renameSync, rmSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { hourMs } from '../../../common/time/durations.ts';
import { agoText } from '../../../common/time/time-texts.ts';
import { memoryBlobsNamespace } from '../../media/clean-up/memory-blobs.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import type { VectorService } from '../vectors/vector-service.ts';

test('codes come first; an agent finds only valid notes of its own places', async () => {
  const { knowledge, note, found, ben, ida, chat, now } = await rememberingCompany();
  note('Invoice rules', 'Every invoice is due in 14 days; see INV-2024-170.');
  note('Complaint', 'About inv 2024 17.');
  const places = {
    own: `agents/${ben}`,
    idas: `agents/${ida}`,
    mine: `chats/${chat([ben])}`,
    theirs: `chats/${chat([ida])}`,
    words: 'references/human',
    hidden: 'company/_drafts',
  };
  for (const [title, folder] of Object.entries(places)) note(title, 'quokka', { folder });
  note('past', 'quokka', { validTo: now });

  expect(await knowledge.search({ text: 'invoice INV-2024-17' })).toMatchObject([
    { item: { title: 'Complaint' }, score: 1 },
    { item: { title: 'Invoice rules' }, why: "matches 'invoice inv 2024 17' · saved 2026-03-02, just now" },
  ]);
  for (const text of ['quokka', '']) {
    expect((await found(text, { agentId: ben, before: now + 9000 })).filter((title) => title in places).sort()).toEqual(
      ['mine', 'own', 'words'],
    );
  }
  expect(await found('quokka', { folders: ['memory/company/'] })).toEqual([]);
  note('备用钥匙', '办公室的钥匙在前台。');
  expect(await found('钥匙在哪里？')).toEqual(['备用钥匙']);
  expect(await found('quokka', { folders: ['company'], at: now - 1 })).toEqual(['past']);
  expect([0.5, 1.5, 20 * 24, 400 * 24].map((hours) => agoText(0, hours * hourMs))).toEqual([
    'just now',
    '2 hours ago',
    '3 weeks ago',
    '1 year ago',
  ]);
});

test.each([0, 250])('among %i other notes, the next search knows every change by hand', async (others) => {
  const { note, byHand, fileOf, found } = await rememberingCompany();
  for (let n = 0; n < others; n++) byHand(`company/old/${n}.md`, 'Filler');
  note('Tea', 'Green');
  expect(await found('green')).toEqual(['Tea']);
  byHand('company/tea.md', 'Black');
  expect([await found('green'), await found('black')]).toEqual([[], ['tea']]);
  byHand('company/new/deep/milk.md', 'Oat');
  expect(await found('oat')).toEqual(['milk']);
  renameSync(fileOf('company/new'), fileOf('agents/x'));
  expect([await found('oat', { folders: ['company'] }), await found('oat', { folders: ['agents'] })]).toEqual([
    [],
    ['milk'],
  ]);
  rmSync(fileOf('company/tea.md'));
  note('Coffee', 'Black');
  expect(await found('black')).toEqual(['Coffee']);
});

test('meaning ranks only the candidates, and words answer when it fails', async () => {
  const rank = vi.fn<VectorService['rank']>();
  const { knowledge, note, found } = await rememberingCompany({ vectors: { available: () => true, rank } });
  note('Tea', 'Green');
  note('Matcha', 'Powder');
  note('Private', 'Tea', { folder: 'agents/x' });
  rank.mockResolvedValueOnce({
    hits: ['agents/x/private.md', 'company/matcha.md'].map((path) => ({
      key: `memory/${path}`,
      score: 1,
      byMeaning: true,
    })),
  });
  expect(await knowledge.search({ text: 'tea', folders: ['company'] })).toMatchObject([
    { why: 'similar meaning · saved 2026-03-02, just now' },
  ]);
  expect(rank.mock.lastCall?.[0]).toMatchObject({ words: [{ key: 'memory/company/tea.md' }], docs: { length: 2 } });
  rank.mockRejectedValueOnce(new Error('down'));
  expect(await found('tea', { folders: ['company'] })).toEqual(['Tea']);
});

test('a note that is forgotten while a search waits for the model is no hit', async () => {
  const rank = vi.fn<VectorService['rank']>();
  const { knowledge, note, found } = await rememberingCompany({ vectors: { available: () => true, rank } });
  const ids = [note('Tea', 'Green'), note('Order', 'Tea AB-4711')];
  rank.mockImplementationOnce(async ({ words }) => {
    for (const id of ids) knowledge.forget(id, 'human');
    return { hits: [...words] };
  });
  expect(await found('tea AB-4711')).toEqual([]);
});

test('the files that notes name, and their meaning, follow moves and late notices', async () => {
  const forget = vi.fn();
  const { knowledge, services, note, byHand, fileOf } = await rememberingCompany({
    vectors: { forget, storedVersion: () => undefined },
  });
  const text = `![](${'a'.repeat(64)})`;
  const naming = () => services.kv.list(memoryBlobsNamespace).map(({ key }) => key);
  knowledge.pin(note('Logo', text), true, 'human');
  expect([naming(), forget.mock.calls]).toEqual([['company/pinned/logo.md'], [['memory/company/logo.md']]]);

  for (const path of ['.git/a.md', 'notes/deep/a.md', 'notes2/b.md']) byHand(path, text);
  await expect.poll(naming).toEqual(['company/pinned/logo.md', 'notes/deep/a.md', 'notes2/b.md']);
  // The note is back before the watcher tells of its deletion.
  rmSync(fileOf('company/pinned/logo.md'));
  note('Logo', text, { folder: 'company/pinned' });
  rmSync(fileOf('notes'), { recursive: true });
  await expect.poll(naming).toEqual(['company/pinned/logo.md', 'notes2/b.md']);
  await expect.poll(() => forget.mock.calls.flat()).toContain('memory/notes');
  expect(forget.mock.calls.flat()).not.toContain('memory/company/pinned/logo.md');

  knowledge.stopMemory();
  renameSync(fileOf('notes2'), fileOf('renamed'));
  services.db.run("UPDATE meta SET value = ? WHERE key = 'memory.blobs-scanned'", [String(Date.now() + hourMs)]);
  await knowledge.startMemory(services.rootWatcher);
  expect(naming()).toEqual(['company/pinned/logo.md', 'renamed/b.md']);
});
