import { expect, test } from 'vitest';
import { launchToken, pairPhone, personToken } from '../../../tests/support/test-server.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { externalAgentAuth } from '../../org/external/external-agent-auth.ts';
import { ProvenKey } from '../../storage/devices/token-rows.ts';
import { TokenChecks } from './token-checks.ts';

test("a key that a phone's page has used over plain http opens no more from this computer or the tailnet", async () => {
  const services = await testServices();
  pairPhone(services);
  const externals = externalAgentAuth(services);
  const checks = new TokenChecks({ services, pwa: services.pwa, externals, launchToken, personToken });
  const isSecure = (key: ProvenKey, places: { loopback: boolean; secure: boolean }[]) => {
    services.pwa.addKey(key, { kind: 'device', deviceId: 'dev_phone001' }, 'Phone');
    return places
      .map((place) => checks.authenticate(key, place))
      .map((caller) => caller && 'secure' in caller && caller.secure);
  };
  const [here, tailnet, lan] = [
    { loopback: true, secure: true },
    { loopback: false, secure: true },
    { loopback: false, secure: false },
  ];
  expect(isSecure(new ProvenKey('of https'), [tailnet, tailnet])).toEqual([true, true]);
  expect(isSecure(new ProvenKey('of http'), [lan, here, tailnet])).toEqual([false, false, false]);
});
