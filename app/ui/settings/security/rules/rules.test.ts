import { expect, test } from 'vitest';
import type { SecuritySettings } from '../../../../../common/security/security-settings.ts';
import { defaultSecurity } from '../../../../../common/security/security-settings.ts';
import { switchMode } from '../../../../../common/security/switch-mode.ts';
import { topicTextToSave } from './agreements.ts';
import { addToList, normalizeApp, normalizeFolder, normalizeSite } from './chosen-lists.ts';

test.each([
  [normalizeFolder, ' "D:\\Work\\" ', 'D:\\Work'],
  [normalizeFolder, 'D:\\', 'D:\\'],
  [normalizeFolder, '/', '/'],
  [normalizeFolder, 'Documents', undefined],
  [normalizeApp, 'C:\\Office\\Excel.EXE', 'excel'],
  [normalizeApp, 'a'.repeat(81), undefined],
  [normalizeSite, 'https://WWW.Example.com/shop', 'example.com'],
  [normalizeSite, 'example.com:8080', 'example.com'],
  [normalizeSite, '[::1]', '::1'],
  [normalizeSite, 'example.com/a b', undefined],
  [normalizeSite, 'file:///etc', undefined],
])('list entry %#', (normalize, typed, entry) => expect(normalize(typed)).toBe(entry));

test('a list takes no entry twice, and no 51st', () => {
  const full = Array.from({ length: 50 }, (_, index) => `/${index}`);
  expect([addToList(['/a'], '/b'), addToList(['/a'], '/A'), addToList(full, '/b')]).toEqual([
    ['/a', '/b'],
    'It is in the list already.',
    'The list is full: it holds 50 entries.',
  ]);
});

test('Secure starts from its defaults, unless the person has set it up before', () => {
  const from = (changes: Partial<SecuritySettings>) =>
    switchMode({ ...defaultSecurity('trust'), ...changes }, 'secure');
  expect(from({ money: 'ask', pcUse: 'team' })).toEqual({ ...defaultSecurity('secure'), pcUse: 'shared' });
  expect([from({ webDomains: ['a.example'] }), from({ team: 'ask' })]).toEqual([
    { mode: 'secure' },
    { mode: 'secure' },
  ]);
});

test('only an emptied plain note returns to its default', () => {
  const saved = [
    topicTextToSave('a', ' ', true),
    topicTextToSave('a', '', false),
    topicTextToSave('a\nb\n', 'a\r\nb', true),
  ];
  expect(saved).toEqual([null, '', undefined]);
});
