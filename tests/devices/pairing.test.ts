import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

/** PCs of one machine find each other under loopback addresses of their own. */
async function pc(own: string, other: string, name: string): Promise<RuntimeProcess> {
  const runtime = await launchRuntime({ peer: 'lan', env: { OSTREL_DISCOVERY_TARGETS: `${own},${other}` } });
  await runtime.call('settings.update', {
    profile: { name, company: `${name}'s firm` },
    devices: { peerPort: 0 },
    onboarding: { completed: true, step: 'done' },
  });
  return runtime;
}

const otherPc = async (at: RuntimeProcess) => (await at.call('devices.list')).find(({ self }) => !self);

test('a PC joins by the company’s ID, works with it, and does not come back once it is removed', async () => {
  const [home, laptop] = [await pc('127.0.0.2', '127.0.0.3', 'Dana'), await pc('127.0.0.3', '127.0.0.2', 'Ann')];
  await expect.poll(async () => (await home.call('remote.state')).self.findable).toBe(true);
  const { companyId = '' } = (await home.call('remote.state')).self;

  const asked = await laptop.call('remote.connect', { code: companyId, name: 'Ann' });
  const [request] = (await home.call('remote.state')).incoming;
  expect(request).toMatchObject({ kind: 'company', proposedName: 'Ann', code: asked.code });
  expect(asked.code).toMatch(/^\d{4}$/);
  await home.call('remote.decide', { id: request?.id, accept: true });
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).toBe('accepted');

  await expect.poll(async () => (await otherPc(home))?.status, { timeout: 10_000 }).toBe('online');
  expect(await otherPc(home)).toMatchObject({ userName: 'Ann', personId: expect.stringMatching(/^per_/) });
  expect(await otherPc(laptop)).toMatchObject({ status: 'online', joinedAs: 'employee' });
  expect((await laptop.call('remote.state')).self).toMatchObject({ companyId, device: 2 });

  await home.call('devices.revoke', { id: (await otherPc(home))?.id });
  await expect.poll(async () => (await otherPc(laptop))?.status).toBe('offline');
  expect(await otherPc(home)).toBeUndefined();
  expect([...home.problems(), ...laptop.problems()]).toEqual([]);
});
