import { mkdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { databaseFile } from '../../../storage/data-paths.ts';
import { rememberingCompany } from '../../memory.test-support.ts';
import { noEmbedderNote } from '../embedding-queue.ts';

async function company() {
  const made = await rememberingCompany();
  const { services, mara } = made;
  const call = toolsOf(services, mara);
  return {
    ...made,
    call,
    workspace: services.paths.workspace,
    write(path: string, text: string) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
    },
    embed: async (...paths: string[]) => (await call('vector.embed', { paths })).text,
    search: async (query: string, places: string[], more = {}) =>
      (await call('vector.search', { query, in: places, ...more })).text,
  };
}

test('a folder is added without what must stay out, and its files are followed as they change and go', async () => {
  const { services, workspace, write, embed, search } = await company();
  const docs = join(workspace, 'docs');
  const files = {
    'plan.md': 'The harbour\nopens in May.',
    'passwords.txt': 'harbour',
    'a.png': '',
    'x.raw': '\0',
    'p/Cookies': '',
    'p/b.md': 'harbour',
  };
  for (const [name, text] of Object.entries(files)) write(join(docs, name), text);
  const plan = join(docs, 'plan.md');
  expect((await embed('docs', 'memory', services.knowledge.memoryRoot, '/', 'nothing')).split('\n')).toEqual([
    'Added 1, read again 0, already added 0.',
    'Left out:',
    `- ${docs}/passwords.txt: looks like secrets`,
    `- ${docs}/p: browser profile`,
    `- ${docs}: 1 binary files`,
    '- memory: memory and the catalog are in the search already',
    `- ${services.knowledge.memoryRoot}: memory and the catalog are in the search already`,
    '- /: a whole drive – name the folders that matter',
    `- ${workspace}/nothing: not found`,
    `- ${docs}/x.raw: binary`,
  ]);
  expect(await search('harbour', ['docs'])).toBe(
    `${noEmbedderNote}\n1 hits.\n1.00 ${plan}:1-2\n  The harbour opens in May.`,
  );
  expect(await embed(plan)).toBe('Added 0, read again 0, already added 1.');
  expect(await embed(databaseFile(services.paths))).toContain('not readable');

  write(plan, 'The harbour opens in June.');
  utimesSync(plan, 1, 1);
  expect(await search('harbour', ['docs'])).toContain('changed since vector.embed read them');
  expect(await embed(plan)).toBe('Added 0, read again 1, already added 0.');
  expect(await search('June', [plan])).toContain('opens in June');
  rmSync(plan);
  expect(await search('harbour', ['docs'])).toContain('0 hits.');
  expect(services.db.all('SELECT snippet FROM vector_chunks')).toEqual([]);
  write(plan, 'late');
  expect(await services.vectors.embed([plan], { budgetMs: -1 })).toMatchObject({ embedded: 0, remaining: 1 });
});

test('one search covers memory, catalog and files, and a hop finds what lies close to a hit', async () => {
  const { note, knowledge, workspace, write, embed, search } = await company();
  note('Harbour', 'Ask Quintus about it.');
  write(join(workspace, 'people.md'), 'Quintus answers by phone.');
  write(
    join(workspace, 'skills/mooring/SKILL.md'),
    '---\nname: mooring\ndescription: Ties boats up in a harbour.\n---\nKnots.',
  );
  await embed('people.md');
  const places = ['memory', 'catalog', '.'];
  const plain = await search('harbour', places);
  expect(plain).toMatch(/1\.00 memory\/company\/harbour\.md\n {2}Harbour \(2026-03-02\): Ask Quintus about it\./);
  expect(plain).toContain('mooring: Ties boats up in a harbour. · knowledge.open mooring');
  expect(plain).not.toContain('people.md');
  expect(plain.split('\n').at(-1)).toBe(`memory/ is ${knowledge.memoryRoot}`);
  expect(await search('harbour', places, { hops: 1 })).toContain('people.md:1-1 (via memory/company/harbour.md)');
});

test('an agent neither adds nor finds what it may not read', async () => {
  const { services, mara, call, workspace, byHand, write, embed, search } = await company();
  const home = services.outside.home;
  const [diary, shared] = [join(home, 'private/diary.md'), join(home, 'shared/plan.md')];
  write(diary, 'harbour hush-hush');
  write(shared, 'harbour open');
  byHand('agents/9.9.9/own.md', 'harbour hush-hush');
  symlinkSync(dirname(diary), join(workspace, 'link'));
  await embed(home);
  await services.vectors.embed([join(workspace, 'link')]);
  expect(await search('harbour', [home])).toContain('hush-hush');

  services.settings.update({ security: { mode: 'secure', readFolders: [dirname(shared)] } });
  const found = await search('harbour', ['/', diary, 'link', '.', 'memory'], { hops: 2 });
  expect(found).toContain('harbour open');
  expect(found).not.toContain('hush-hush');
  const reader = { agentId: mara, runId: undefined };
  const { searched } = await services.vectors.search({ query: 'harbour', in: [home, workspace], reader });
  expect(searched.embeddedFiles).toBe(1);
  const { skipped } = await services.vectors.embed([diary, join(workspace, 'link')], { reader });
  expect(skipped.map(({ reason }) => reason)).toEqual(Array(2).fill('not open to me without asking'));

  // Blanks that the tool trims must not hide a path from the gate.
  const calls = [` ${diary}`, 'link /.'].map((path) => embed(path));
  await expect.poll(() => services.security.requests().length).toBe(2);
  call.stop();
  await Promise.allSettled(calls);
});
