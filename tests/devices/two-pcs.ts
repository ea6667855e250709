import { randomInt } from 'node:crypto';
import { resolve } from 'node:path';
import { expect } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeOptions, RuntimeProcess } from '../support/runtime-process.ts';

/**
 * To see PCs of different versions work together: PC_VERSIONS=,../old runs the second of them as the version that is built
 * in that folder.
 */
const versions = (process.env.PC_VERSIONS ?? '').split(',').map((folder) => folder && resolve(folder));

/** Dana's and Ann's, each with a company of its own, on one network. They find each other under loopback addresses. */
export async function twoPcs(options: Partial<RuntimeOptions> = {}): Promise<[RuntimeProcess, RuntimeProcess]> {
  const [hers, anns] = await pcsOfOneNetwork(['Dana', 'Ann'], options);
  return [hers, anns] as [RuntimeProcess, RuntimeProcess];
}

/** Each has a company of its own. */
export async function pcsOfOneNetwork(
  names: string[],
  options: Partial<RuntimeOptions> = {},
): Promise<RuntimeProcess[]> {
  // Of their own: a test that runs beside this one searches too.
  const addresses = names.map(() => loopbackAddress());
  const targets = (own: number) => [addresses[own] ?? '', ...addresses.filter((_, at) => at !== own)];
  const pcs = await Promise.all(names.map((name, at) => pc(targets(at), name, versions[at] || undefined, options)));
  for (const runtime of pcs)
    await expect.poll(async () => (await runtime.call('remote.state')).self.findable).toBe(true);
  return pcs;
}

/** The person at the new PC saw the same digits on the other one, and says so. */
export async function sayYes(laptop: Pick<RuntimeProcess, 'call'>): Promise<void> {
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).toBe('compare');
  await laptop.call('remote.confirm');
  await expect.poll(async () => (await laptop.call('remote.state')).outgoing?.status).not.toBe('joining');
}

/** Two PCs of Dana's, linked. */
export async function ownPcs(options?: Partial<RuntimeOptions>): Promise<[RuntimeProcess, RuntimeProcess]> {
  return (await allOwnPcs(['Laptop'], options)) as [RuntimeProcess, RuntimeProcess];
}

/** Dana's PC, and these that she adds to it. All are linked. */
export async function allOwnPcs(names: string[], options: Partial<RuntimeOptions> = {}): Promise<RuntimeProcess[]> {
  const pcs = await pcsOfOneNetwork(['Dana', ...names], options);
  const [home, ...others] = pcs as [RuntimeProcess, ...RuntimeProcess[]];
  for (const [at, other] of others.entries()) await joinAs('owner', home, other, names[at]);
  for (const each of pcs)
    await expect
      .poll(async () => (await each.call('devices.list')).filter(({ self, status }) => !self && status === 'online'), {
        timeout: 15_000,
      })
      .toHaveLength(names.length);
  return pcs;
}

/** The other PC becomes one of the owner's, or that of a new member of the company. */
export async function joinAs(who: 'owner' | 'member', home: RuntimeProcess, other: RuntimeProcess, name = '') {
  const { myId, companyId } = (await home.call('remote.state')).self;
  await other.call('remote.connect', { code: who === 'owner' ? myId : companyId, name });
  // It may wait on another of the company's PCs, which tells this one.
  const asked = async () => (await home.call('remote.state')).incoming[0]?.id;
  await expect.poll(asked).toBeDefined();
  await home.call('remote.decide', { id: await asked(), accept: true, name });
  await sayYes(other);
}

export function loopbackAddress(): string {
  return `127.${[randomInt(1, 255), randomInt(255), randomInt(1, 255)].join('.')}`;
}

async function pc(
  targets: string[],
  name: string,
  version: string | undefined,
  options: Partial<RuntimeOptions>,
): Promise<RuntimeProcess> {
  const env = { ...options.env, OSTREL_DISCOVERY_TARGETS: targets.join() };
  const runtime = await launchRuntime({ version, ...options, peer: 'lan', env });
  await runtime.call('settings.update', {
    profile: { name, company: `${name}'s firm` },
    devices: { peerPort: 0 },
    onboarding: { completed: true, step: 'done' },
  });
  return runtime;
}
