import { expect } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

/** Dana's and Ann's, each with a company of its own, on one network. They find each other under loopback addresses. */
export async function twoPcs(): Promise<[RuntimeProcess, RuntimeProcess]> {
  const pcs = await Promise.all([pc('127.0.0.2', '127.0.0.3', 'Dana'), pc('127.0.0.3', '127.0.0.2', 'Ann')]);
  for (const runtime of pcs)
    await expect.poll(async () => (await runtime.call('remote.state')).self.findable).toBe(true);
  return pcs;
}

async function pc(own: string, other: string, name: string): Promise<RuntimeProcess> {
  const runtime = await launchRuntime({ peer: 'lan', env: { OSTREL_DISCOVERY_TARGETS: `${own},${other}` } });
  await runtime.call('settings.update', {
    profile: { name, company: `${name}'s firm` },
    devices: { peerPort: 0 },
    onboarding: { completed: true, step: 'done' },
  });
  return runtime;
}
