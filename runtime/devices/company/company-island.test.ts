import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { CompanyIsland } from './company-island.ts';
import { CompanyKey } from './company-key.ts';

test('of two keys that come at once the newer stays, however long each takes to seal', async () => {
  const [services, elsewhere] = [await testServices(), new CompanyKey(await testServices())];
  const [old, renewed] = [await elsewhere.make(), await elsewhere.make()];
  const { encrypt } = services.host;
  services.host.encrypt = async (text) => {
    if (text === old.pkcs8) await sleep(20);
    return encrypt(text);
  };
  const keys = new CompanyKey(services);
  await Promise.all([keys.take(old), keys.take(renewed)]);
  expect(keys.pub).toBe(renewed.pub);
  // After the last number, the owner could never replace it.
  expect(await keys.take({ ...(await elsewhere.make()), gen: Number.MAX_SAFE_INTEGER })).toBe(false);
});

test('a PC where an agent is at home does not become communication only', async () => {
  const { services, ben } = await testCompany();
  const island = new CompanyIsland(services, async () => {});
  services.pcs.store.upsert(testDevice('Laptop'));
  services.agents.update(ben, { homes: ['Laptop'] });
  expect(() => island.setCommOnly('Laptop', true)).toThrow(
    'Ben is at home on Laptop – give that agent another home first.',
  );
  services.agents.update(ben, { homes: [] });
  island.setCommOnly('Laptop', true);
  expect(services.pcs.store.get('Laptop')).toMatchObject({ commOnly: true });
});

test('however many devices are listed together, the rights of all are looked at once', async () => {
  const { services } = await testCompany();
  const island = new CompanyIsland(services, async () => {});
  onTestFinished(() => island.stop());
  await island.start();
  const followRights = vi.spyOn(services.devices, 'followRights');
  for (let n = 100; n < 200; n++) services.bus.emit('numbers.changed', { list: 'devices', n });
  await Promise.resolve();
  expect(followRights).toHaveBeenCalledTimes(1);
});
