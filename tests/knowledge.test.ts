import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../common/json.ts';
import type { KnowledgeItem } from '../common/records/knowledge.ts';
import { writeFileAtomic } from '../machine/files/write-file-atomic.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { tempFolder } from './support/temp-folder.ts';

const value = 'Tr0ub4dor-and-3-horses';

/** The built runtime; `use` has its first agent call one tool in a turn of its own, and gives the result. */
async function company() {
  const talking = await talkToModel();
  const { model, say, answers } = talking;
  const use = async (name: string, args: JsonObject) => {
    const before = (await answers()).length;
    let result = '';
    model.respond = ({ tools, results }) => {
      if (tools.length === 0) return undefined;
      if (!results[0]) return { tool: 'tools.call', args: { name, args } };
      result = results[0].text;
      return 'Done.';
    };
    await say('Go on.');
    await expect.poll(answers).toHaveLength(before + 1);
    return result;
  };
  return {
    ...talking,
    use,
    byHand: (path: string, text: string) => writeFileAtomic(join(talking.runtime.data, path), text),
  };
}

test('one query ranks a skill, a secret and a note; a long text opens page by page and says what changed', async () => {
  const { page, model, agentId, use, byHand } = await company();
  await page.call('secrets.save', { id: 'portal', label: 'Invoice portal', kind: 'password', value });
  const steps = Array.from({ length: 150 }, (_, n) => `${n + 1}. ${'Check the sum. '.repeat(4)}`).join('\n');
  await use('skills.save', { name: 'invoice', description: 'Sends an invoice.', body: steps });
  await use('memory.write', {
    title: 'Invoice day',
    text: 'Always on the third.',
    description: 'Before an invoice goes out',
  });

  const lines = (await use('knowledge.find', { query: 'invoice', limit: 3 })).split('\n').slice(2);
  expect(lines).toEqual([
    expect.stringMatching(
      /^- \[skill:invoice] my skill "invoice" \(Sends an invoice\.\) – skills\/invoice\/SKILL\.md @\w{12} · authority skill · 1\.00 — matches 1 of 1 words · my own skill$/,
    ),
    expect.stringMatching(/^- \[secret:portal] secret "Invoice portal" .* · secret:\/\/portal$/),
    expect.stringContaining(`- [note:agents:${agentId}:invoice-day.md] memory note "Invoice day"`),
    '(the best ones; a higher limit or other words find more)',
  ]);
  const version = /@(\w+)/.exec(lines[0]!)![1]!;
  expect(await use('knowledge.open', { id: 'invoice', version })).toMatch(
    /lines 1–92 · page 1 of 2\n\n\(folder: .*and page 2\)$/s,
  );
  await use('skills.save', { name: 'invoice', body: `${steps}\nThen send it.` });
  const second = await use('knowledge.open', { id: 'skill:invoice', version, page: 2 });
  expect(second).toContain(`lines 93–151 · page 2 of 2 · changed since I found it (version ${version} → `);
  expect(second).toMatch(/Then send it\.$/);

  // The value stands across the place where a description is cut.
  byHand(
    'memory/company/login.md',
    `---\ntitle: Login\ndescription: ${'x'.repeat(146)} ${value}\n---\nIt is ${value}.`,
  );
  expect(await use('knowledge.find', { query: 'login' })).toContain('[note:company:login.md]');
  for (const id of ['note:company:login.md', 'secret:portal'])
    expect(await use('knowledge.open', { id })).toContain('secret://portal');
  await use('memory.browse', { folder: 'company' });
  expect(model.traffic.map(({ raw }) => raw).join()).not.toContain(value.slice(0, 9));
});

test("no search shows another agent's note, a foreign chat's, or a folder that Secure mode closes", async () => {
  const { page, use, byHand } = await company();
  const other = await page.call('agents.create', { name: 'Tilda' });
  const chat = await page.call('chats.create', { title: 'Apart', agentIds: [other.id] });
  for (const folder of ['company', `agents/${other.id}`, `chats/${chat.id}`])
    byHand(`memory/${folder}/zebra.md`, '# Zebra');
  const found = await use('knowledge.find', { query: 'zebra', in: ['memory'] });
  expect(found.match(/\[note:.*?]/g)).toEqual(['[note:company:zebra.md]']);
  expect(await use('knowledge.open', { id: `note:chats:${chat.id}:zebra.md` })).toContain('does not exist');

  const folder = tempFolder();
  writeFileAtomic(join(folder, 'groom/SKILL.md'), '---\nname: groom\ndescription: Grooms a zebra\n---\nBrush.');
  expect(await use('knowledge.find', { in: [folder] })).toContain('- groom – Grooms a zebra');
  await page.call('settings.update', { security: { mode: 'secure' } });
  expect(await use('knowledge.find', { in: [folder] })).toContain('so nothing was read');
});

test('the end of an output that the journal has cut can be restored', async () => {
  const { use, byHand } = await company();
  byHand('memory/company/long.md', `${'Many words. '.repeat(2500)}The end.`);
  await use('memory.read', { path: 'company/long' });
  const id = /^t\d+/m.exec(await use('context.list', {}))?.[0] ?? '';
  expect(await use('context.restore', { ids: [id] })).toContain('from: 20000');
  expect(await use('context.restore', { ids: [id], from: 20_000 })).toMatch(/Many words\. The end\.$/);
});

test('a note keeps its versions while it is corrected, edited, pinned, ended and forgotten', async () => {
  const { runtime, page, use, byHand } = await company();
  await page.subscribe('system');
  const write = async (text: string, more: JsonObject = {}) =>
    JSON.parse(
      await use('memory.write', { folder: 'company/drinks', title: 'Tea', description: 'Drinks', text, ...more }),
    );
  const versions = () =>
    runtime.withData((db) =>
      db.all("SELECT supersedes || ' ' || body AS line FROM knowledge ORDER BY rowid").map(({ line }) => line),
    );
  const found = async (query: string) => (await use('knowledge.find', { query })).match(/(?<=\[note:)[^\]]+/g);

  expect(await write('Green')).toEqual({ ok: true, path: 'company/drinks/tea.md', outcome: 'created' });
  byHand('memory/company/drinks/tea.md', '---\ntitle: Tea\n---\nOolong');
  await expect.poll(versions).toEqual(['company:drinks:tea.md Green']);
  expect(await write('Black', { pinned: true })).toMatchObject({ path: 'company/pinned/tea.md', outcome: 'updated' });
  expect(versions()).toEqual(['company:pinned:tea.md Green', 'company:pinned:tea.md Oolong']);
  const ended = { path: 'company/pinned/tea', folder: undefined, pinned: false, validTo: '2020-01-01T00:00' };
  expect(await found('black')).toEqual(['company:pinned:tea.md']);
  expect(await write('Black', ended)).toMatchObject({ path: 'company/tea.md' });
  expect(await found('black')).toBeNull();
  expect(versions()).toEqual(['Green', 'Oolong', 'Black'].map((text) => `company:tea.md ${text}`));

  await use('memory.forget', { path: 'company/tea' });
  expect(versions()).toEqual([]);
  expect(page.heard<KnowledgeItem>('knowledge.upserted').map(({ id }) => id)).toEqual(
    ['drinks:', 'drinks:', 'drinks:', 'pinned:', 'pinned:', ''].map((folder) => `company:${folder}tea.md`),
  );
  expect(page.heard('knowledge.removed')).toEqual([
    { ids: ['company:tea.md', expect.any(String), expect.any(String), expect.any(String)] },
  ]);
});

test('a large memory follows what was moved, deleted and written again while the runtime heard nothing', async () => {
  const { runtime, use, byHand } = await company();
  const inMemory = (path: string) => join(runtime.data, 'memory/company', path);
  for (let n = 0; n < 250; n++) byHand(`memory/company/old/${n}.md`, 'Filler');
  for (const name of ['moved', 'gone', 'back']) byHand(`memory/company/${name}.md`, 'Zebra');
  const found = async () =>
    (await use('knowledge.find', { query: 'zebra' })).match(/(?<=note:company:)[^\]]+/g)?.sort();
  expect(await found()).toEqual(['back.md', 'gone.md', 'moved.md']);

  runtime.child.kill('SIGSTOP');
  try {
    renameSync(inMemory('moved.md'), inMemory('old/moved.md'));
    renameSync(inMemory('old'), inMemory('kept'));
    for (const name of ['gone.md', 'back.md']) rmSync(inMemory(name));
    byHand('memory/company/back.md', 'Zebra again');
  } finally {
    runtime.child.kill('SIGCONT');
  }
  expect(await found()).toEqual(['back.md', 'kept:moved.md']);
  byHand('memory/company/kept/7.md', 'Zebra');
  expect(await found()).toEqual(['back.md', 'kept:7.md', 'kept:moved.md']);
});
