import { expect, test, vi } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { removeDevices } from './remove-devices.ts';

test('the owner hears which plans a lost PC can still use, and of none for a phone', async () => {
  const services = await testServices();
  const { accounts, pcs, notifications } = services;
  const save = (email: string, more = {}) =>
    accounts.save(accounts.blank('claude', { auth: 'cli', email, home: `/home/${email}`, ...more }));
  save('team@example.com');
  save('mine@example.com', { thisPcOnly: true });
  const notify = vi.spyOn(notifications, 'notify').mockReturnValue(undefined as never);
  for (const kind of ['phone', 'pc'] as const) {
    pcs.store.upsert(testDevice(kind, { kind, name: 'Laptop' }));
    await removeDevices(services, { remove: async () => {} }, [kind]);
  }
  expect(notify).toHaveBeenCalledOnce();
  const [, { title, body }] = notify.mock.calls[0]!;
  expect(title).toBe("Laptop may still use the company's plans");
  expect([body.includes('team@example.com'), body.includes('mine@example.com')]).toEqual([true, false]);
});
