import { expect, test } from 'vitest';
import { domainAllowed, urlHost } from './web-hosts.ts';

test.each([
  ['HTTPS://WWW.Example.org./a', 'example.org'],
  ['example.org:8080/a', 'example.org'],
  ['https://example.org@evil.test', 'evil.test'],
  ['ws://[::1]:80', '::1'],
  ['mailto:me@example.org', ''],
  ['file:///etc/passwd', ''],
])('the host of %s is "%s"', (address, host) => {
  expect(urlHost(address)).toBe(host);
});

test('a domain allows itself and what lies under it', () => {
  const hosts = ['example.org', 'Docs.Example.org.', 'notexample.org', 'example.org.evil.test', ''];
  expect(hosts.filter((host) => domainAllowed(['www.example.org', ''], host))).toEqual(hosts.slice(0, 2));
});
