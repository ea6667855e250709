import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { addressFacing, guessedGateways, parseDefaultGateways } from './gateways.ts';

const linux = `Iface Destination Gateway Flags RefCnt Use Metric Mask MTU Window IRTT
wlan0	00000000	FE01A8C0	0003	0	0	600	00000000	0	0	0
eth0	00000000	0101A8C0	0003	0	0	100	00000000	0	0	0
tun0	00000000	0100000A	0001	0	0	1	00000000	0	0	0
eth0	0000A8C0	0201A8C0	0003	0	0	1	0000FFFF	0	0	0`;
const windows = `IPv4 Route Table
          0.0.0.0          0.0.0.0      192.168.1.1     192.168.1.10     35
          0.0.0.0          0.0.0.0      192.168.2.1     192.168.2.10     25\r
          0.0.0.0          0.0.0.0         On-link         10.0.0.1      1`;
const mac = `   route to: default
    gateway: 192.168.1.1
  interface: en0`;

test.each([
  ['linux', linux, ['192.168.1.1', '192.168.1.254']],
  ['win32', windows, ['192.168.2.1', '192.168.1.1']],
  ['darwin', mac, ['192.168.1.1']],
  ['darwin', '    gateway: utun4', []],
] as const)('the default routers are read on %s', (platform, table, gateways) => {
  expect(parseDefaultGateways(platform, table)).toEqual(gateways);
});

test('without a route, the router is guessed from the networks of this PC', () => {
  const entry = (address: string, netmask: string) =>
    ({ family: 'IPv4', internal: false, address, netmask }) as NetworkInterfaceInfo;
  const interfaces = {
    tun0: [entry('100.100.1.1', '255.255.255.255')],
    eth0: [entry('169.254.7.7', '255.255.0.0'), entry('10.1.2.200', '255.255.255.192')],
    wlan0: [entry('192.168.178.23', '255.255.255.0')],
  };
  expect(guessedGateways(interfaces)).toEqual(['10.1.2.193', '192.168.178.1']);
  expect(['10.1.2.193', '192.168.178.1', '8.8.8.8'].map((address) => addressFacing(address, interfaces))).toEqual([
    '10.1.2.200',
    '192.168.178.23',
    undefined,
  ]);
});
