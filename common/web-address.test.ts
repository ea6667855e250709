import { expect, test } from 'vitest';
import { addressToUrl, displayUrl } from './web-address.ts';

test.each([
  [' example.com ', 'https://example.com'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['nas:8080', 'http://nas:8080'],
  ['[::1]:80', 'http://[::1]:80'],
  ['HTTP://example.com?x', 'HTTP://example.com?x'],
  ['192.168.1.1', 'http://192.168.1.1'],
  ['printer.lan', 'http://printer.lan'],
  ['10.example.org', 'https://10.example.org'],
])('%s is an address', (typed, url) => expect(addressToUrl(typed)).toBe(url));

test.each([
  ['word', 'word'],
  ['example.com/a b', 'example.com%2Fa+b'],
  ['ann@example.com', 'ann%40example.com'],
  ['? example.com two', 'example.com+two'],
])('%s is a search', (typed, query) => expect(addressToUrl(typed).split('/search?q=')[1]).toBe(query));

test.each(['https://ann:pw@example.com', 'javascript:alert(1)', 'file:///etc/passwd', 'https://a\\b'])(
  '%s is refused',
  (typed) => expect(() => addressToUrl(typed)).toThrow('Use an HTTP or HTTPS address without credentials.'),
);

test('an address is shown short, but plain http stays visible', () => {
  const shown = ['https://www.example.com/', 'http://www.example.com/', 'https://example.com/a/'].map(displayUrl);
  expect(shown).toEqual(['example.com', 'http://example.com', 'example.com/a/']);
});

test.each(['/home/ada/payslip.pdf', '/home/ada/my pay.pdf', '~/payslip.pdf'])(
  'the path %s is never searched for',
  (typed) => expect(() => addressToUrl(typed)).toThrow('no website'),
);
