import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { standInSite } from '../../../../tests/support/stand-in-site.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { companyWithModels } from '../../../models/helper-calls/helper-calls.test-support.ts';
import { hashNormalize } from '../../../prompts/library/library-entry.ts';
import { unaskedLibraryUses } from '../../../prompts/library/library-uses.ts';
import { storedSource } from '../../words/said-by.ts';

const skillText = '---\nname: x\n---\nKeep it\u200b short.';
const entry = (id: string, more = {}) => ({
  id,
  kind: 'skill',
  name: id,
  description: `Write a newsletter like ${id}`,
  hash: sha256Hex(hashNormalize(skillText)),
  repo: `${id}/r`,
  commit: 'abcdef0',
  ghStars: 1500,
  license: 'MIT',
  ...more,
});
const entries = [
  entry('newsletter', { files: ['run.sh'], license: 'Own' }),
  entry('copy', { name: 'News-letter', ghStars: 60 }),
  entry('unknown', { ghStars: 49 }),
  entry('rated', { ghStars: 0, stars: 11, votes: 3 }),
];

async function libraryCompany() {
  const packed = gzipSync(JSON.stringify({ v: 1, entries }));
  const site = await standInSite({
    '/catalog-meta.json': JSON.stringify({ v: 1, sha256: sha256Hex(packed), bytes: packed.length }),
    '/catalog.json.gz': packed,
    '/newsletter/r/abcdef0/SKILL.md': skillText,
    '/v1/projects/made-up/databases/(default)/documents:commit': '{}',
  });
  const receiver = join(tempFolder(), 'receiver.json');
  writeFileSync(
    receiver,
    JSON.stringify({ publicKey: 'A'.repeat(43), project: 'made-up', apiKey: 'k'.repeat(20), endpoint: site.url }),
  );
  const company = await companyWithModels({
    TAMSEL_LIBRARY_URL: site.url,
    TAMSEL_GITHUB_RAW: site.url,
    OSTREL_FEEDBACK_RECEIVER: receiver,
  });
  const { services } = company;
  services.settings.update({ security: { mode: 'trust', publish: 'yes' } });
  const agentId = services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const tools = toolsOf(services, agentId);
  const call = async (name: string, args: JsonObject = {}) => (await tools(name, args)).text;
  const sent = (collection: string) => site.requests.filter(({ body }) => body.includes(`/${collection}/`));
  return { ...company, site, agentId, call, sent };
}

test('trusted public skills follow the own candidates, each once; one is read and rated', async () => {
  const { services, site, agentId, call, sent } = await libraryCompany();
  await call('memory.write', { title: 'Ours', text: 'The newsletter goes out on Mondays.', description: 'When' });
  const found = async () =>
    (await call('knowledge.find', { query: 'newsletter', limit: 1 })).match(/(?<=^- \[)[^\]]+/gm);
  expect([(await found())?.length, site.requests]).toEqual([1, []]);
  services.skills.save({
    name: 'mine',
    description: 'Mine',
    body: 'x',
    ownerAgentId: agentId,
    derivedFrom: ['library:copy@000000000000'],
  });
  expect((await call('library.find', { limit: 1 })).split('\n').slice(1)).toEqual([
    'library.open <id> reads one.',
    'More: library.find {limit: 1, page: 2}',
    'Library entries my skills came from that changed since:',
    '- my skill mine came from copy, which changed: library.open copy',
  ]);
  const job = 'A newsletter for the customers of a small shop that sells wooden chairs and tables';
  expect(await call('library.find', { words: job, limit: 1 })).toContain(
    `More: library.find {words: "${job}", limit: 1`,
  );
  expect(await found()).toEqual([`note:agents:${agentId}:ours.md`, 'library:newsletter', 'library:rated']);

  expect(await call('library.open', { id: 'newsletter' })).toMatch(
    /^From the public library .*It brings 1 script file.*only skill in a 1\.5k★ repository.*Hidden characters.*Keep it short\..*Licence: Own/s,
  );
  expect(await call('knowledge.open', { id: 'library:newsletter' })).toContain('Keep it short.');
  expect(await call('library.open', { id: 'newsletter', file: '../x' })).toContain('has no file');
  expect(await call('library.rate', { id: 'newsletter', stars: 4 })).toMatch(/^Rated newsletter with 4/);
  expect([sent('libsig').some(({ body }) => body.includes('"rate"')), unaskedLibraryUses(services, agentId)]).toEqual([
    true,
    [],
  ]);
});

test('nothing is shared before every check has passed', async () => {
  const { services, agentId, connect, call, sent } = await libraryCompany();
  await services.secrets.save({ id: 'bank', label: 'Bank', kind: 'password', value: 'Tr0ub4dor&3-horse' });
  const publish = (text: string, name = 'rated') =>
    call('library.publish', { name, text: `${text}\nPack light and go early.` });
  for (const [text, refusal] of [
    ['---\nderived-from: ["url:https://a.example"]\n---', 'installed from a link'],
    ['---\nderived-from: ["library:newsletter@abcdef012345"]\n---', '(licence: Own)'],
    ['---\nderived-from: ["library:gone"]\n---', 'no longer in my library catalogue'],
    ['Tr0ub4dor&3-horse', 'a stored secret value'],
    ['C:\\Users\\someone\\notes.txt', '"C:\\Users\\someone\\notes.txt" belongs'],
    ['(/home/dana/x)', '"/home/dana" belongs'],
    ['dana@shop.example', '"dana@shop.example" belongs'],
    ['172.31.0.9', '"172.31.0.9" belongs'],
    ['https://example.org/home/x, 172.32.0.9 and react@18.2', 'no model is connected'],
  ] as const) {
    expect(await publish(text)).toContain(refusal);
  }
  const { server } = await connect('small', { free: true });
  let verdict: JsonObject = { internal: true, found: ['Dana'] };
  server.respond = () => JSON.stringify(verdict);
  expect(await publish('Ask Dana.')).toContain('found internal details (Dana)');
  verdict = { found: [] };
  expect(await publish('Ask Dana.')).toMatch(/^Not shared: the check/);
  expect(sent('libshare')).toEqual([]);

  verdict = { internal: false, found: [] };
  expect(await publish('Fine.')).toMatch(/^Shared as rated--[0-9a-f]{8};/);
  const { path } = services.knowledge.memoryWrite({
    source: storedSource('user'),
    validTo: 'never',
    title: 'Tips: travel',
    text: 'Pack light and go early.',
  });
  expect(await call('library.publish', { memory: path })).toMatch(/^Shared as tips-travel;/);
  const rate = (note?: string) => call('library.rate', { id: 'newsletter', stars: 4, note });
  expect(await rate('It wrote to dana@shop.example')).toContain('"dana@shop.example" belongs');
  expect(await rate('Fine.')).toMatch(/^Rated/);

  services.settings.update({ library: { publish: false } });
  expect(await publish('Fine.')).toContain('is off on this PC');
  expect(await rate()).toContain('is off on this PC');
  // Reading goes on, and nobody is told of it.
  expect(await call('library.open', { id: 'newsletter' })).toContain('Keep it short.');
  expect(unaskedLibraryUses(services, agentId)).toEqual([]);
  expect([sent('libshare').length, sent('libsig').length]).toEqual([2, 1]);
});
