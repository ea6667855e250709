import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { filesHolding, writeFiles } from './support/folder-files.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { talk } from './turns/talk.ts';

test('a pinned note reaches the agent as the person last edited it, and forgetting leaves none of its words', async () => {
  const { runtime, page, model, say, answers } = await talkToModel();
  const memory = join(runtime.data, 'memory');
  const turn = async () => {
    const before = (await answers()).length;
    model.reply('Done.');
    await say('Go on.');
    await expect.poll(answers).toHaveLength(before + 1);
    const { system, entries } = model.requests.at(-1)!;
    return system + JSON.stringify(entries);
  };
  await page.subscribe('system');
  writeFiles(memory, { 'company/pinned/Spare key.md': 'It lies under the quokka statue.' });
  expect(await turn()).toContain('- Spare key: It lies under the quokka statue.');
  writeFiles(memory, { 'company/pinned/Spare key.md': 'The neighbour Zebulon keeps it.' });
  expect(await turn()).toContain('The neighbour Zebulon keeps it.');

  const id = (await page.call('knowledge.list', { pinned: true })).items[0]!.id;
  await expect(page.call('knowledge.forget', { id })).rejects.toThrow('cannot be undone');
  expect(filesHolding(runtime.data, 'Zebulon').length).toBeGreaterThan(1);
  await page.call('knowledge.forget', { id, confirm: true });
  await expect.poll(() => page.heard('knowledge.removed')).toEqual([{ ids: [id] }]);
  expect(['Zebulon', 'quokka'].map((word) => filesHolding(runtime.data, word))).toEqual([[], []]);
  expect(await turn()).not.toMatch(/Zebulon|quokka/);

  // The prompt shows only the beginning of a long note.
  const filler = Array.from({ length: 40 }, (_, n) => 'x'.repeat(40 + n)).join(' ');
  writeFiles(memory, { 'company/pinned/long.md': `Wombat ${filler}` });
  expect(await turn()).toContain('Wombat');
  await page.call('knowledge.forget', { id: 'company:pinned:long.md', confirm: true });
  expect(filesHolding(runtime.data, 'Wombat')).toEqual([]);
  expect(runtime.problems()).toEqual([]);
});

test('a reason that was corrected is forgotten with every version; the stored files that a note names are followed', async () => {
  const { runtime, page, say, runsAre } = await talk();
  const messageId = (await say('Thanks, all.')).id;
  await runsAre('done');
  const remember = (why: string) =>
    page.call('references.remember', { messageId, why, keepExample: false, situation: 'Thanking' });
  const [first] = await remember('Zebulon likes it short');
  expect(await remember('Quokka likes it warm')).toMatchObject([{ id: first!.id }]);
  expect(filesHolding(runtime.data, 'Zebulon')).toEqual([expect.stringContaining('ostrel.db')]);
  expect((await page.call('knowledge.forget', { id: first!.id, confirm: true })).ids).toHaveLength(2);
  expect(['Zebulon', 'Quokka'].flatMap((word) => filesHolding(runtime.data, word))).toEqual([]);

  const naming = () => runtime.withData((db) => db.all("SELECT key FROM kv WHERE ns = 'memory.blobs'"));
  writeFiles(runtime.data, { 'memory/company/brand/logo.md': `![](${'a'.repeat(64)})` });
  await expect.poll(naming).toEqual([{ key: 'company/brand/logo.md' }]);
  rmSync(join(runtime.data, 'memory/company/brand'), { recursive: true });
  await expect.poll(naming).toEqual([]);
  expect(readFileSync(join(runtime.data, 'README.md'), 'utf8')).toContain('Any change is findable');
});
