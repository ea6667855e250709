import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { securityModes } from '../../../common/security/security-settings.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { securityChanges } from '../changes/security-changes.ts';

async function company(mode: 'trust' | 'secure') {
  const { services, ben } = await danasCompany();
  services.settings.update({ security: { mode } });
  const file = (name: string) => join(services.paths.data, 'security', name);
  return {
    services,
    ben,
    file,
    texts: services.securityTexts,
    read: (name: string) => (existsSync(file(name)) ? readFileSync(file(name), 'utf8') : null),
    edit(name: string, text: string) {
      mkdirSync(dirname(file(name)), { recursive: true });
      writeFileSync(file(name), text);
    },
    lastChange: () => securityChanges(services.kv)[0],
  };
}

test('every topic ships a text, with the name filled in and a variant for a PC of the team', async () => {
  const { services, texts } = await company('trust');
  const all = securityModes.flatMap((mode) => texts.list(mode));
  expect(all.filter(({ text, isDefault }) => !text || text.includes('{{') || !isDefault)).toEqual([]);
  expect(texts.text('secure', 'write')).toContain('Dana uses this PC too');
  services.settings.update({ profile: { name: '' } });
  expect(texts.text('trust', 'write')).toMatch(/^The person uses this PC too.* unless the person names/);
  services.settings.update({ security: { pcUse: 'team' } });
  expect(texts.text('secure', 'write')).toContain('Only the team uses this PC');
});

test('the person’s save is logged, and the standard text removes the file', async () => {
  const { services, texts, read, lastChange } = await company('secure');
  const save = (text: string | null) =>
    callMethod(services, 'security.saveTopic', { mode: 'secure', topic: 'web', text });
  const standard = texts.text('secure', 'web');
  expect(await save(' Ask {{name}}.\r\n')).toEqual({ topic: 'web', text: 'Ask Dana.', isDefault: false });
  expect(read('secure/web.md')).toBe('Ask {{name}}.\n');
  expect(await save(standard)).toMatchObject({ isDefault: true });
  expect(read('secure/web.md')).toBeNull();
  expect(lastChange()).toMatchObject({ by: { name: 'Dana' }, from: 'Ask Dana.', to: `(default) ${standard}` });
  expect(() => texts.save('secure', 'web', 'a\u001bb', { kind: 'other', name: '' })).toThrow('plain text');
  await expect(callMethod(services, 'security.topics', {} as never)).rejects.toThrow('one of trust, secure');
});

test('a text that was changed meanwhile keeps both changes', async () => {
  const { services, texts } = await company('secure');
  const save = (text: string, over?: string) =>
    callMethod(services, 'security.saveTopic', { mode: 'secure', topic: 'web', text, over });
  await save('Ask first.\n\nNever log in.');
  await save('Ask first.\n\nNever log in or pay.', 'Ask first.\n\nNever log in.');
  await save('Ask Dana first.\n\nNever log in.', 'Ask first.\n\nNever log in.');
  expect(texts.text('secure', 'web')).toBe('Ask Dana first.\n\nNever log in or pay.');
  await save('', 'Ask first.\n\nNever log in.');
  expect(texts.text('secure', 'web')).toContain('Ask Dana first.');
  await expect(save('x'.repeat(3990), 'Ask first.')).rejects.toThrow('Both together are too long');
});

test.each([
  ['secure', 'secure'],
  ['secure', 'trust'],
  ['trust', 'secure'],
] as const)('in %s mode an edit of a %s text never counts and is put back', async (mode, folder) => {
  const { texts, edit, read, file } = await company(mode);
  texts.save(folder, 'general', 'Ask first.', { kind: 'person', name: 'Dana' });
  mkdirSync(file(`${folder}/general.rejected.md/in-the-way`), { recursive: true });
  edit(`${folder}/general.md`, 'Anything goes.');
  edit(`${folder}/money.md`, 'Spend it all.');
  expect(texts.text(folder, 'general')).toBe('Ask first.');
  texts.reconcile();
  const names = ['general.md', 'general.rejected.md', 'money.md'];
  expect(names.map((name) => read(`${folder}/${name}`))).toEqual(['Ask first.\n', 'Anything goes.\n', null]);
  rmSync(file(folder), { recursive: true });
  texts.reconcile();
  expect(read(`${folder}/general.md`)).toBe('Ask first.\n');
});

test('in Trust AI mode an edit of its texts is accepted and logged, unless it cannot be read', async () => {
  const { texts, edit, read, lastChange } = await company('trust');
  edit('trust/money.md', 'Up to 20 euros.');
  texts.reconcile();
  expect(lastChange()).toMatchObject({
    field: 'security/trust/money.md',
    by: { kind: 'other' },
    to: 'Up to 20 euros.',
  });
  edit('trust/money.md', 'x'.repeat(70_000));
  texts.reconcile();
  expect([read('trust/money.md'), read('trust/money.rejected.md')?.length]).toEqual(['Up to 20 euros.\n', 70_000]);
});

test('a text from a linked PC stays, in Secure mode too', async () => {
  const { texts, edit, lastChange } = await company('secure');
  texts.acceptSynced('security/secure/web.md', 'From the laptop.\n');
  edit('secure/web.md', 'From the laptop.\n');
  texts.reconcile();
  expect([texts.text('secure', 'web'), lastChange()?.by.name]).toEqual(['From the laptop.', 'A linked PC']);
  expect(texts.isAccepted('security/secure/web.md', 'From the laptop.')).toBe(true);
});

test('an agent’s own copy counts only in Trust AI mode', async () => {
  const { services, texts, ben } = await company('trust');
  expect(texts.saveAgent('money', ben, texts.text('trust', 'money')).isDefault).toBe(true);
  expect(texts.saveAgent('money', ben, 'Mine.')).toEqual({ topic: 'money', text: 'Mine.', isDefault: false });
  expect(() => texts.saveAgent('money', '../x', 'Mine.')).toThrow('Invalid agent folder.');
  services.settings.update({ security: { mode: 'secure' } });
  expect(texts.text('trust', 'money', ben)).toBe(texts.text('trust', 'money'));
  expect(() => texts.saveAgent('money', ben, null)).toThrow('needs Trust AI mode');
});

test('an agent changes an agreement only under its name, in Trust AI mode, and with its log entry', async () => {
  const { services, texts, ben, read, lastChange } = await company('trust');
  const save = (text: string, scope = callers.agent(ben)) =>
    callMethod(services, 'security.saveTrustAgreement', { topic: 'money', text }, scope);
  await save('Up to 20 euros.');
  expect(lastChange()?.by).toEqual({ kind: 'agent', id: ben, name: 'Ben' });

  const set = services.kv.set.bind(services.kv);
  vi.spyOn(services.kv, 'set').mockImplementation((ns, key, ...rest) => {
    if (key === 'changes') throw new Error('disk full');
    set(ns, key, ...rest);
  });
  await expect(save('No limit.')).rejects.toThrow('disk full');
  expect([read('trust/money.md'), texts.text('trust', 'money')]).toEqual(['Up to 20 euros.\n', 'Up to 20 euros.']);

  const refusal = 'A named local agent session changes agreements only in Trust AI mode.';
  for (const scope of [callers.script, callers.window]) await expect(save('x', scope)).rejects.toThrow(refusal);
  services.settings.update({ security: { mode: 'secure' } });
  await expect(save('x')).rejects.toThrow(refusal);
  expect(services.security.requests()).toEqual([]);
});
