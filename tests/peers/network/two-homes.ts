import { expect } from 'vitest';
import { sayYes } from '../../devices/two-pcs.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';

type Pc = Pick<RuntimeProcess, 'call'>;

export const otherPc = async (at: Pc) => (await at.call('devices.list')).find(({ self }) => !self);

/** Its company is set up, so others may ask to join. */
export async function setUp(pc: Pc, name: string): Promise<void> {
  await pc.call('settings.update', {
    profile: { name, company: `${name}'s firm` },
    onboarding: { completed: true, step: 'done' },
  });
  await expect.poll(async () => (await pc.call('remote.state')).self.findable).toBe(true);
}

/** By "myId" the PC becomes one more of the owner's, by "companyId" that of a new member. */
export async function joinCompany(pc: Pc, home: Pc, by: 'myId' | 'companyId', name = 'Ann'): Promise<void> {
  const { [by]: code = '' } = (await home.call('remote.state')).self;
  const asked = await pc.call('remote.connect', { code, name });
  const [request] = (await home.call('remote.state')).incoming;
  expect(request?.code).toBe(asked.code);
  await home.call('remote.decide', { id: request?.id, accept: true });
  await sayYes(pc);
}
