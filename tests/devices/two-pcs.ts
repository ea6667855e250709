import { randomInt } from 'node:crypto';
import { expect } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

/** Dana's and Ann's, each with a company of its own, on one network. They find each other under loopback addresses. */
export async function twoPcs(): Promise<[RuntimeProcess, RuntimeProcess]> {
  // Of their own: a test that runs beside this one searches too.
  const [hers, anns] = [loopbackAddress(), loopbackAddress()];
  const pcs = await Promise.all([pc(hers, anns, 'Dana'), pc(anns, hers, 'Ann')]);
  for (const runtime of pcs)
    await expect.poll(async () => (await runtime.call('remote.state')).self.findable).toBe(true);
  return pcs;
}

function loopbackAddress(): string {
  return `127.${[randomInt(1, 255), randomInt(255), randomInt(1, 255)].join('.')}`;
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
