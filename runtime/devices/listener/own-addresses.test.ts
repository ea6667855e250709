import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { ipv4Addresses } from './own-addresses.ts';

test('an address that the provider hands out is not the tailnet’s', () => {
  const entry = (address: string) => [{ address, family: 'IPv4', internal: false } as NetworkInterfaceInfo];
  const interfaces = { ppp0: entry('100.80.0.2'), tailscale0: entry('100.127.0.1') };
  expect(ipv4Addresses(interfaces)).toEqual({ lan: ['100.80.0.2'], tailnet: ['100.127.0.1'] });
});
