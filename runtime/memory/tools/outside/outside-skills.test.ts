import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dropUndefined } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';

async function agentAtHome() {
  const services = await testServices();
  const [home, elsewhere] = [tempFolder(), tempFolder()];
  const folder = join(home, '.claude/skills/deploy');
  const files = {
    'SKILL.md': '---\nname: deploy\ndescription: Ships the zebra\n---\nPush it.',
    build: 'A file',
    'docs/a.md': 'A\u200b\r\nB',
    'dist/x.md': 'x',
    '.env': 'x',
  };
  for (const [path, text] of Object.entries(files)) writeFileAtomic(join(folder, path), text);
  writeFileAtomic(join(home, 'AGENTS.md'), 'Feed the zebra first.');
  writeFileAtomic(join(elsewhere, 'key.md'), 'private');
  symlinkSync(elsewhere, join(folder, 'away'));
  const call = toolsOf(services, services.agents.create({ name: 'Ben', home, createdBy: humanId }).id);
  const open = async (id: string, file?: string) => (await call('knowledge.open', dropUndefined({ id, file }))).text;
  const find = async (args: JsonObject) => (await call('knowledge.find', args)).text;
  const documentId = /\[(cat:\S+AGENTS\.md)]/.exec(await find({ query: 'zebra' }))?.[1] ?? '';
  return { services, home, folder, elsewhere, open, find, documentId };
}

test("a home skill opens with the files beside it, and nothing outside the skill's folder", async () => {
  const { open, folder } = await agentAtHome();
  expect(await open('home:deploy')).toMatch(/\n\nPush it\.\n\nFiles in its folder .*: build, docs\/a\.md$/);
  for (const [file, answer] of [
    ['build', '\n\nA file'],
    ['docs\\a.md', '\n\nA\nB'],
    ['dist/x.md', 'are not read'],
    ['docs/../.env', 'are not read'],
    ['../../../AGENTS.md', 'it lies outside'],
    ['away/key.md', '(a link)'],
    ['/etc/passwd', 'a path inside'],
    ['gone.md', 'No file gone.md'],
  ] as const) {
    expect(await open('home:deploy', file)).toContain(answer);
  }
  rmSync(folder, { recursive: true });
  expect(await open('home:deploy')).toContain('is no longer in my home project');
  expect(await open('memory', 'a.md')).toMatch(/^file is for home: skills\./);
});

test('a document that became a link since it was found does not open', async () => {
  const { home, elsewhere, open, documentId } = await agentAtHome();
  expect(await open(documentId)).toMatch(/Written in the project my home project .*\n\nFeed the zebra first\.$/);
  rmSync(join(home, 'AGENTS.md'));
  symlinkSync(join(elsewhere, 'key.md'), join(home, 'AGENTS.md'));
  expect(await open(documentId)).toContain('does not exist');
});

test('Secure mode closes an outside folder on every road', async () => {
  const { services, home, open, find, documentId } = await agentAtHome();
  const roads = () =>
    Promise.all([
      find({ query: 'zebra' }),
      find({ in: [home], query: 'deployment' }),
      open(`folder:${home}/deploy`),
      open('home:deploy', 'docs/a.md'),
      open(documentId),
    ]);
  expect((await roads()).filter((text) => !/zebra|A\nB/.test(text))).toEqual([]);
  services.settings.update({ security: { mode: 'secure' } });
  const closed = expect.stringContaining(`The security settings do not open ${home} to me`);
  expect(await roads()).toEqual([
    expect.stringMatching(/^Nothing fits/),
    closed,
    closed,
    closed,
    expect.stringContaining('does not exist'),
  ]);
});
