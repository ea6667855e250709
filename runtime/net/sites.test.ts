import { expect, test } from 'vitest';
import { registrableDomain, siteMatchScore } from './sites.ts';

test.each([
  ['https://a.b.Example.com./x', 'example.com'],
  ['www2.shop.example.co.uk', 'example.co.uk'],
  ['docs.ada.github.io', 'ada.github.io'],
  ['http://10.0.0.1:8080', '10.0.0.1'],
  ['localhost', undefined],
  ['my bank.com', undefined],
])('the site of %s is %s', (address, site) => expect(registrableDomain(address)).toBe(site));

test.each([
  ['example.com', 'https://example.com/login', 2],
  ['login.example.com', 'example.com', 1],
  ['evilexample.com', 'example.com', 0],
  ['eve.github.io', 'github.io', 0],
  ['eve.co.uk', 'co.uk', 0],
  ['evil.com', 'https://example.com@evil.com', 0],
])('the page %s fits the source %s with %i', (host, source, score) => expect(siteMatchScore(host, source)).toBe(score));
