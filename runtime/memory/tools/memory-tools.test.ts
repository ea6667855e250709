import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { keepThoughtTool } from './keep-thought-tool.ts';

async function marasMemory() {
  const company = await rememberingCompany();
  const call = toolsOf(company.services, company.mara);
  const write = async (args: JsonObject = {}) =>
    (
      await call('memory.write', {
        title: 'Tone',
        text: 'Dana likes short calm mails',
        description: 'For mails',
        ...args,
      })
    ).text;
  return { ...company, call, write };
}

test('a note is written, replaced by its title or its words, pinned, read and forgotten', async () => {
  const { services, mara, call, write } = await marasMemory();
  const folder = `agents/${mara}`;
  expect(JSON.parse(await write({ kind: 'preference' }))).toEqual({
    ok: true,
    path: `${folder}/tone.md`,
    outcome: 'created',
  });
  const path = `${folder}/pinned/tone.md`;
  expect(JSON.parse(await write({ title: 'TÓNE', pinned: true }))).toEqual({ ok: true, path, outcome: 'updated' });
  expect(JSON.parse(await write({ title: 'Mails', source: 'human' }))).toMatchObject({
    path,
    note: expect.stringContaining('Updated my note "TÓNE"'),
  });
  expect((await call('memory.read', { path })).text).toMatch(
    /^Mails \(preference · [\d-]{10} · human\)\nFor mails\n\nDana likes/,
  );

  const keep = (text: unknown) => keepThoughtTool.run(services, services.org.require(mara), text);
  expect([keep(['a', 'b']), keep('a'), keep(7)]).toEqual(['kept: 2', 'kept already', 'thought.keep needs a text.']);
  expect((await call('memory.browse', { folder })).text).toBe(
    `memory/${folder}\nWhat Mara keeps for itself.\n${folder}/pinned/`,
  );
  expect((await call('memory.forget', { path })).text).toBe('{"ok":true}');
  expect((await call('memory.read', { path })).text).toBe(`No memory file ${path}.`);
});

test.each([
  [{ folder: '/memory/company/websites/https://www.Shop.example/cart' }, 'company/websites/shop.example/tone.md'],
  [{ folder: 'company/apps/Excel.exe/' }, 'company/apps/excel/tone.md'],
  [{ folder: 'references' }, 'references/human/example-tone.md'],
  [{ folder: 'references/ann', kind: 'style', audience: 'banks' }, 'references/per_ann00000/style-tone-for-banks.md'],
])('%j is written to its place', async (args, path) => {
  expect(JSON.parse(await (await marasMemory()).write(args))).toMatchObject({ path });
});

test('a refused write leaves nothing, and a note ends at its time', async () => {
  const { services, write, knowledge, found } = await marasMemory();
  for (const [args, refusal] of [
    [{ validTo: 'sometime' }, 'I cannot read validTo "sometime"'],
    [{ folder: 'company', kind: 'style' }, 'style is a reference kind'],
    [{ folder: 'references', kind: 'fact' }, 'In references/ the kind is one of'],
    [{ folder: 'references/Nobody' }, 'No colleague called "Nobody".'],
    [{ folder: '../secrets' }, 'Not a place in the memory folder'],
  ] as const) {
    expect(await write(args)).toContain(refusal);
  }
  expect(await knowledge.list()).toEqual([]);
  for (const folder of ['company', 'references']) await write({ folder, validTo: 'in 3 days' });
  expect(await found('calm')).toHaveLength(2);
  services.clock.advance(4 * dayMs);
  expect(await found('calm')).toEqual([]);
});

test("a person's references are searched apart", async () => {
  const { call, write } = await marasMemory();
  await write({ folder: 'references' });
  expect((await call('knowledge.find', { query: 'calm', person: 'Ann' })).text).toMatch(/^No reference of theirs fits/);
  expect((await call('knowledge.find', { query: 'calm' })).text).toContain(
    '- [note:references:human:example-tone.md] reference "Example: Tone"',
  );
});
