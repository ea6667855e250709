import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { skillArchive } from '../../../../tests/support/skill-archive.ts';
import type { SitePage } from '../../../../tests/support/stand-in-site.ts';
import { standInSite } from '../../../../tests/support/stand-in-site.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { downloadSkill } from './download-skill.ts';
import { publicRequest } from './public-download.ts';
import { checkPublicUrl } from './public-url.ts';

const skill = (more = '', body = 'Steps.') => `---\nname: pack\n${more}---\n${body}`;
const redirect =
  (location: string): SitePage =>
  (response) =>
    response.writeHead(302, { location }).end();

async function installing(pages: Record<string, SitePage>) {
  const site = await standInSite(pages);
  const { services, ben } = await testCompany({ github: { token: async () => 'made-up' } });
  services.outside = emptyMachine(tempFolder(), { TAMSEL_SKILL_SITES: site.url });
  return { site, services, install: (url: string) => toolsOf(services, ben)('skills.install', { url }) };
}

test.each([
  'http://a.example/SKILL.md',
  'https://a.example:8443/SKILL.md',
  'https://me@a.example/SKILL.md',
  'https://a.example/SKILL.md?x=1',
  'https://127.0.0.1/SKILL.md',
  'https://0x7f.1/SKILL.md',
  'https://[::1]/SKILL.md',
  'https://localhost/SKILL.md',
  'https://a.example\\@b.example/SKILL.md',
])('%s is no public link', (url) => expect(() => checkPublicUrl(url)).toThrow(/public HTTPS URL|IPv4 only/));

test('a name that leads to this machine is refused when connecting', async () => {
  const options = { maxBytes: 10, signal: timeLimit(10_000) };
  await expect(publicRequest(new URL('https://localhost/'), options)).rejects.toThrow('require a public IPv4 address');
});

const many = (count: number, text: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [`${n}.md`, text]));

test.each<[string, Parameters<typeof skillArchive>[0]]>([
  ['unsafe file path', { '/etc/a.md': 'x' }],
  ['unsafe file path', { 'a\\..\\..\\b.md': 'x' }],
  ['unsafe file path', { 'con.txt': 'x' }],
  ['duplicate file', { 'Notes.md': 'x', 'notes.md': 'x' }],
  ['conflicting file paths', { 'Docs/a.md': 'x', 'docs/b.md': 'x' }],
  ['too many entries', many(32, 'x')],
  ['Skill exceeds its size limit', many(9, 'x'.repeat(60_000))],
  ['plain UTF-8 text', { 'a.md': '\x1b[2J' }],
  ['possible secret', { 'a.md': `AKIA\u200b${'A'.repeat(16)}` }],
  ['needs a name', { 'SKILL.md': '---\nname: My_Skill\n---\nx' }],
  ['needs a body', { 'SKILL.md': skill('', 'x'.repeat(60_001)) }],
])('an archive is refused: %s', async (refusal, files) => {
  const download = async () => skillArchive({ 'SKILL.md': skill(), ...files });
  await expect(downloadSkill(new URL('https://a.example/a.zip'), download)).rejects.toThrow(refusal);
});

test('a second install from one link replaces the first; another link of that name replaces nothing', async () => {
  const { site, services, install } = await installing({
    '/a.example/a.zip': skillArchive({ 'top/SKILL.md': skill(), 'top/old.md': 'x' }),
    '/b.example/SKILL.md': skill(),
  });
  await install('https://a.example/a.zip');
  site.pages['/a.example/a.zip'] = skillArchive({ 'SKILL.md': skill('always: true\n', 'New\u200b'), 'new.md': 'x' });
  expect((await install('https://a.example/a.zip')).text).toMatch(/Extra front matter.*Hidden characters/);
  expect((await install('https://b.example/SKILL.md')).text).toContain('A different skill already uses that name.');
  const { info, body } = services.skills.get('pack')!;
  expect([readdirSync(info.path).sort(), readdirSync(`${info.path}/..`), info.always]).toEqual([
    ['SKILL.md', 'new.md'],
    ['pack'],
    undefined,
  ]);
  expect(body).toMatch(/^Written outside this app \(a\.example\).*\n\nNew$/);
});

test('a GitHub folder is read at one commit, without its scripts and links; only GitHub sees the token', async () => {
  const sha = 'a'.repeat(40);
  const file = (name: string, type = 'file') => ({ name, type, size: 5 });
  const { site, install } = await installing({
    '/api.github.com/repos/o/r/commits': JSON.stringify([{ sha }]),
    '/api.github.com/repos/o/r/contents/s': JSON.stringify([
      file('SKILL.md'),
      file('scripts', 'dir'),
      file('a.md', 'symlink'),
    ]),
    '/api.github.com/repos/o/r/contents/s/scripts': JSON.stringify([file('run.md')]),
    [`/raw.githubusercontent.com/o/r/${sha}/s/SKILL.md`]: (response, { headers }) =>
      response.writeHead(headers.authorization ? 401 : 200).end(skill()),
    '/a.example/SKILL.md': redirect('https://b.example/SKILL.md'),
    '/a.example/loop/SKILL.md': redirect('/loop/SKILL.md'),
  });
  const { text } = await install('https://github.com/o/r/tree/main/s');
  expect(JSON.parse(text)).toMatchObject({ name: 'pack', skipped: ['a.md', 'scripts/run.md'] });
  expect(site.requests.splice(0)[0]?.authorization).toBe('Bearer made-up');
  expect((await install('https://a.example/SKILL.md')).text).toContain('redirects to another site');
  expect((await install('https://a.example/loop/SKILL.md')).text).toContain('Too many download redirects.');
  expect(site.requests.map(({ authorization }) => authorization)).toEqual(Array(5).fill(undefined));
});
