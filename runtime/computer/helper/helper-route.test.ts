import { expect, test } from 'vitest';
import { defaultSecurity, type SecuritySettings } from '../../../common/security/security-settings.ts';
import { computerGuard } from '../../security/gate/computer-guard.ts';
import type { HelperClient } from './helper-client.ts';
import { HelperRoute, type HelperRouteOptions } from './helper-route.ts';

test('what Trust AI was shown is not handed out once the person has switched to Secure mode', async () => {
  let secure = false;
  const helper = { call: async () => [], running: () => true, dispose: async () => {} } as HelperClient;
  const services = {} as HelperRouteOptions['services'];
  const route = new HelperRoute({ services, helper, secure: () => secure });
  const before = route.call('windows', {});
  secure = true;
  await expect(before).rejects.toMatchObject({
    code: 'forbidden',
    message: expect.stringMatching(/^Windows is waiting/),
  });
  expect(await route.call('windows', {})).toEqual([]);
});

test.each<[string, Partial<SecuritySettings>, string[] | null]>([
  ['Trust AI', { mode: 'trust', computer: 'chosen' }, null],
  ['any app', { mode: 'secure', computer: 'ask' }, null],
  [
    'chosen apps',
    { mode: 'secure', computer: 'chosen', computerApps: ['Paint.exe', 'calc'] },
    ['calc', 'mail', 'paint'],
  ],
])('our own windows are closed to agents in every mode: %s', (_, changes, apps) => {
  const settings = { ...defaultSecurity('secure'), ...changes };
  expect(computerGuard(settings, [7, undefined, 3, 7], ['mail'])).toEqual({ appPids: [3, 7], apps });
});
