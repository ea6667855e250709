import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { isSecureRemote } from './addresses.ts';
import { HostGuard } from './host-guard.ts';
import { playInterfaces } from './interfaces.test-support.ts';

test('a host is an address or a name of this computer', () => {
  const clock = new ManualClock();
  let name = 'Desk';
  const guard = new HostGuard({ clock, hostname: () => name });
  guard.setServed(['https://app.example.org:8443', 'http://plain.example.org', 'nonsense']);
  const allowed = [
    'LOCALHOST:1',
    '[::1]:80',
    '10.0.0.1',
    'pc.tail1.ts.net',
    'desk',
    'DESK.local.:80',
    'app.example.org',
  ];
  const refused = [
    undefined,
    '',
    '.ts.net',
    'ts.net.evil.org',
    'localhost.evil.org',
    'a@localhost',
    'plain.example.org',
    'a_b.ts.net',
    'laptop',
  ];
  expect([...allowed, ...refused].filter((host) => guard.allows(host))).toEqual(allowed);
  const own = ['http://desk:1', 'https://app.example.org:8443'];
  const others = ['file://desk', 'null', 'https://evil.org', 'http://203.0.113.5', 'https://evil.ts.net'];
  expect([...own, ...others].filter((origin) => guard.allowsOrigin(origin, 'desk:1'))).toEqual(own);
  expect(guard.allowsOrigin('http://localhost:1', '127.0.0.1:1')).toBe(true);
  name = 'laptop';
  clock.advance(5000);
  expect(guard.allows('laptop')).toBe(true);
});

test.each([
  ['::FFFF:127.0.0.2', '192.168.1.2', true],
  ['fd7a:115c:a1e0:ab12::1%tun0', '100.127.0.1', true],
  ['100.64.0.1', '::ffff:100.127.0.1', true],
  ['100.64.0.1', '192.168.1.2', false],
  ['100.128.0.1', '100.127.0.1', false],
  // From the home's router, from its provider through a modem, and from another VPN.
  ['100.64.0.1', '100.64.7.2', false],
  ['fd7a:115c:a1e0::9', 'fd7a:115c:a1e0::2', false],
  ['100.64.0.1', '100.80.0.2', false],
  ['100.64.0.1', '100.96.0.2', false],
  ['100.64.0.1', '100.96.0.3', true],
  ['', '', false],
])('a connection from %s to %s is secure: %s', (remote, local, secure) => {
  playInterfaces({
    wlan0: ['100.64.7.2', 'fd7a:115c:a1e0::2'],
    ppp0: ['100.80.0.2'],
    utun3: ['100.96.0.2'],
    utun4: ['100.96.0.3', 'fd7a:115c:a1e0::3'],
    tailscale0: ['100.127.0.1'],
  });
  expect(isSecureRemote(remote, local)).toBe(secure);
});
