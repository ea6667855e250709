import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { noteId, notePath } from '../../storage/memory-paths.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { keepThoughts, newestThoughts, thoughtsPath } from '../thoughts.ts';
import { ownSource, storedSource } from '../words/said-by.ts';
import { buildItem } from './build-item.ts';
import { insertKnowledgeRow } from './knowledge-rows.ts';

test('written, edited by hand, pinned, corrected and forgotten: ids, versions and events stay in step', async () => {
  const { knowledge, services, ben, heard, byHand, fileOf } = await rememberingCompany();
  const [upserted, removed] = [heard('knowledge.upserted'), heard('knowledge.removed')];
  const input = {
    folder: `agents/${ben}/topics`,
    title: 'Tone',
    text: 'Calm\r\nand kind',
    tags: ['mail'],
    source: storedSource('user'),
    validTo: 'never' as const,
  };
  const { path } = knowledge.memoryWrite(input);
  expect(knowledge.memoryWrite({ ...input, by: ben, confidence: 0.1 })).toEqual({ path, outcome: 'unchanged' });
  byHand(path, '---\ntitle: TONE\nmine: 1\nuntrusted: true\n---\nWarm');
  expect(knowledge.memoryWrite({ ...input, text: 'Brief' })).toMatchObject({ path, outcome: 'updated' });
  expect(readFileSync(fileOf(path), 'utf8')).toContain('untrusted: true\nmine: 1\n');

  const { id } = knowledge.pin(noteId(path), true, ben);
  expect([id, knowledge.get(noteId(path))]).toEqual([`agents:${ben}:pinned:tone.md`, undefined]);
  services.clock.advance(1000);
  expect(knowledge.correct(id, { body: 'Plain' }, 'human')).toMatchObject({ id, supersedes: id, tags: ['mail'] });
  const history = knowledge.history(id);
  expect(history.map(({ body }) => body).sort()).toEqual(['Brief', 'Plain', 'Warm']);
  expect(upserted.map(({ body, pinned }) => `${body} ${pinned}`)).toEqual([
    'Calm\nand kind false',
    'Brief false',
    'Brief true',
    'Plain true',
  ]);

  knowledge.forget(history[0]!.id, 'human');
  expect(removed).toEqual([{ ids: [id, history[0]!.id, history[1]!.id] }]);
  expect([existsSync(fileOf(notePath(id))), knowledge.history(id)]).toEqual([false, []]);
  expect(() => knowledge.forget(id, 'human')).toThrow('Knowledge item not found.');
});

test('a write that cannot be kept changes nothing', async () => {
  const { knowledge, note, byHand, fileOf } = await rememberingCompany();
  byHand('company/photo.md', Buffer.of(0, 1, 2));
  expect(() => note('Photo', 'Text', { path: 'company/photo' })).toThrow('no readable note');
  expect(note('Photo', 'Text')).toBe('company:photo-2.md');
  expect(() => note('Photo', 'a\0b')).toThrow('plain text');
  mkdirSync(fileOf(`company/photo-2.md.${process.pid}.tmp`));
  expect(() => note('Photo', 'Other')).toThrow();
  expect(knowledge.history('company:photo-2.md').map(({ body }) => body)).toEqual(['Text']);

  note('Photo 2', 'Pinned', { path: 'company/pinned/photo-2.md' });
  expect(() => knowledge.pin('company:photo-2.md', true, 'human')).toThrow(
    'There already is a file company/pinned/photo-2.md.',
  );
  expect(() => knowledge.memoryForget('company/pinned')).toThrow('This is a folder.');
});

test('saving finds the scope’s folder, writes nothing twice and keeps no secret', async () => {
  const { knowledge, services, fileOf } = await rememberingCompany();
  const input = {
    scope: 'website',
    scopeId: 'https://www.shop.de/login',
    title: 'Login',
    body: 'Use the form',
    createdBy: 'human',
    source: { kind: 'user' as const, ref: ownSource('human', []), trusted: true },
    toldAtHome: false,
  };
  const ids = [input, input, { ...input, body: 'Other' }].map((each) => knowledge.save(each).id);
  expect(ids).toEqual(['login.md', 'login.md', 'login-2.md'].map((name) => `company:websites:shop.de:${name}`));
  expect(await knowledge.list({ scope: 'website', scopeId: 'shop.de/cart' })).toHaveLength(2);
  expect(await knowledge.list({ scope: 'global' })).toEqual([]);
  expect(() => knowledge.save({ ...input, scope: 'agent', scopeId: '' })).toThrow("Scope 'agent' needs a scopeId.");

  knowledge.expire(ids[2]!, 'human');
  expect(knowledge.get(ids[2]!)).toMatchObject({ body: 'Other', expiredAt: services.clock.now() });

  const value = 'correct-horse-battery-77';
  await services.secrets.save({ kind: 'password', label: 'Shop', value, createdBy: 'human' });
  const { path } = knowledge.memoryWrite({
    title: value,
    text: value,
    description: value,
    tags: [value],
    source: storedSource(value),
    validTo: 'never',
  });
  expect(path + readFileSync(fileOf(path), 'utf8')).not.toContain(value);
});

test('a row is corrected by a successor, and forgotten with its whole chain', async () => {
  const { knowledge, services, now } = await rememberingCompany();
  const first = buildItem({ scope: 'global', title: 'Price', body: '5', createdBy: 'human' }, now, String);
  insertKnowledgeRow(services.db, first);
  const second = knowledge.correct(first.id, { body: '6' }, 'human');
  const third = knowledge.correct(second.id, { body: '7' }, 'human');
  expect(() => knowledge.correct(first.id, { body: '8' }, 'human')).toThrow('Correct the newest version.');
  expect(() => knowledge.pin(first.id, true, 'human')).toThrow('Pin the newest version.');
  expect(knowledge.history(second.id).map(({ body }) => body)).toEqual(['5', '6', '7']);
  expect(knowledge.purgeVersions([third.id])).toEqual([]);
  expect(knowledge.forget(second.id, 'human').ids.sort()).toEqual([first.id, second.id, third.id].sort());
});

test('an agent is given the valid pinned notes of its own places, the widest first', async () => {
  const { knowledge, note, ben, ida, now } = await rememberingCompany();
  for (const [title, folder] of Object.entries({
    chat: 'chats/c',
    own: `agents/${ben}`,
    old: 'company',
    new: 'company',
    idas: `agents/${ida}`,
    other: 'chats/d',
  })) {
    note(title, 'Text', { folder: `${folder}/pinned` });
  }
  note('past', 'Text', { folder: 'company/pinned', validTo: now });
  expect(knowledge.pinned(ben, 'c').map(({ title }) => title)).toEqual(['old', 'new', 'own', 'chat']);
});

test('the list pages by its cursor', async () => {
  const { services, note } = await rememberingCompany();
  for (const kind of ['plan', 'fact', 'note']) note(kind, 'Text', { kind });
  const list = (params: object) => callMethod(services, 'knowledge.list', params);
  expect(await list({ limit: 2 })).toMatchObject({
    items: [{ title: 'note' }, { title: 'fact' }],
    next: '2',
    kinds: ['fact', 'plan', 'note'],
  });
  expect(await list({ limit: 1, cursor: '2' })).toEqual({ items: [expect.objectContaining({ title: 'plan' })] });
  expect((await list({ kinds: ['fact'], scope: null })).items).toHaveLength(1);
  await expect(list({ cursor: 'x' })).rejects.toThrow('the cursor from the previous page');
  await expect(list({ kinds: ['x'] })).rejects.toThrow('values from fact');
});

test('the person finds a note by all its words and corrects its file; what it said stays as a version', async () => {
  const { services, note, heard, fileOf } = await rememberingCompany();
  const upserted = heard('knowledge.upserted');
  note('Diet', 'Dana is vegetarian.', { folder: 'company' });
  note('Trip', 'Dana goes to Graz.', { folder: 'company' });
  const find = (text: string) => callMethod(services, 'knowledge.search', { text });
  expect(await find('vegetar DANA')).toEqual([
    { id: 'company:diet.md', scope: 'global', title: 'Diet', snippet: 'Dana is vegetarian.' },
  ]);
  expect(await find('dana')).toHaveLength(2);
  expect(await find('?!')).toEqual([]);

  const path = fileOf('company/diet.md');
  await callMethod(services, 'files.writePath', {
    path,
    text: readFileSync(path, 'utf8').replace('vegetarian', 'vegan'),
  });
  expect(await find('vegetarian')).toEqual([]);
  expect(upserted.at(-1)).toMatchObject({ body: 'Dana is vegan.' });
  expect(services.knowledge.history('company:diet.md').map(({ body }) => body)).toEqual([
    'Dana is vegetarian.',
    'Dana is vegan.',
  ]);
});

test('thoughts are kept once, five at a time and 200 in all', async () => {
  const { services, ben, byHand } = await rememberingCompany();
  const keep = (text: string) => keepThoughts(services, { id: ben, name: 'Ben' }, text);
  expect([keep(' - \n'), keep('- tea\n* tea'), keep('tea')]).toEqual([undefined, 1, 0]);
  byHand(thoughtsPath(ben), Array.from({ length: 200 }, (_, n) => `- ${n}`).join('\n'));
  expect(keep('a\nb\nc\nd\ne\nf')).toBe(5);
  expect(newestThoughts(services, ben, 1)).toBe('- 2026-03-02: e');
  expect(newestThoughts(services, ben, 999)).toMatch(/^- 5\n/);
});
