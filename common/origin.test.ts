import { expect, test } from 'vitest';
import { mailOriginKey, normalizeOrigin } from './origin.ts';

const scopeOf = (mailScope: unknown) => normalizeOrigin({ source: 'app:mail', mailScope })?.mailScope;
const keyOf = (...messageIds: string[]) =>
  mailOriginKey(normalizeOrigin({ source: 'app:mail', mailScope: { appId: 'mail', messageIds } }));

test('an origin needs a source and keeps nothing else of what it is given', () => {
  expect(normalizeOrigin({ source: '  ', label: 'x' })).toBeUndefined();
  expect(normalizeOrigin({ source: ' news ', label: ' ', more: 1 })).toStrictEqual({ source: 'news', label: 'news' });
  expect(normalizeOrigin({ source: 'news', label: 'x'.repeat(200) })?.label).toHaveLength(120);
});

test.each([
  ['of another app', { appId: 'other', messageIds: ['INBOX/1/1'] }],
  ['with a bad id', { appId: 'mail', messageIds: ['INBOX/1/1', 'INBOX/0/1'] }],
  ['with too many ids', { appId: 'mail', messageIds: Array(51).fill('INBOX/1/1') }],
  ['that is no record', 'everything'],
])('a mail scope %s stays and permits nothing', (_, scope) => {
  expect(scopeOf(scope)?.messageIds).toEqual([]);
});

test('only work on the same mail has the same key', () => {
  expect(keyOf('INBOX/1/2', 'INBOX/1/1', 'INBOX/1/2')).toBe(keyOf('INBOX/1/1', 'INBOX/1/2'));
  expect(keyOf('INBOX/1/1')).not.toBe(keyOf('INBOX/1/2'));
  expect(mailOriginKey({ source: 'news', label: 'News' })).toBe('');
});
