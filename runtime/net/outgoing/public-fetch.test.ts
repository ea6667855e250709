import { expect, test } from 'vitest';
import { isPublicAddress, publicFetch } from './public-fetch.ts';

test.each([
  ['93.184.216.34', true],
  ['2606:2800:220:1::1', true],
  ['127.0.0.1', false],
  ['192.168.1.1', false],
  ['100.100.1.1', false],
  ['::1', false],
  ['fd12::1', false],
  ['fe80::1%eth0', false],
  ['::ffff:10.0.0.1', false],
  ['::ffff:a00:1', false],
  ['64:ff9b::a00:1', false],
  ['2002:a00:1::', false],
  ['router', false],
])('%s is public: %s', (address, isPublic) => {
  expect(isPublicAddress(address)).toBe(isPublic);
});

test.each(['http://127.0.0.1:1/', 'http://localhost:1/', 'http://[::1]:1/', 'http://0x7f.1:1/'])(
  '%s is not connected to',
  async (url) => {
    await expect(publicFetch(url)).rejects.toThrow('Only public addresses can be read here.');
  },
);
