import { expect, test, vi } from 'vitest';
import { toBase64Url } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { newKeyPair, rawPublicKey, signData } from '../../storage/devices/keys.ts';
import type { PeerHandler } from '../link/peer-method-roles.ts';
import { CompanyIsland } from './company-island.ts';
import { ceoDevice, liveDevice } from './company-rights.ts';
import { keptText, removalText, rowText } from './signed-formats.ts';

// For a long run: COMPANIES=500 npx vitest run --project modules runtime/devices/company/random-vouching
const companies = Number(process.env.COMPANIES ?? 8);
const steps = 60;

interface Made {
  id: string;
  key: string;
  kind: 'pc' | 'phone';
  user: number;
  sign(text: string): string;
}

/** Devices vouch for each other and remove each other, rightly or not, and people lose their place or get another. */
async function play(seed: number): Promise<void> {
  let dice = ((seed * 7919) % 2_147_483_646) + 1;
  const below = (limit: number) => {
    dice = (dice * 48_271) % 2_147_483_647;
    return Math.floor((dice / 2_147_483_647) * limit);
  };
  const pick = <T>(list: readonly T[]) => list[below(list.length)] as T;

  const services = await testServices();
  const { numbers, people, clock, devices: mesh } = services;
  const handlers = new Map<string, PeerHandler>();
  vi.spyOn(mesh, 'register').mockImplementation((name, handler) => void handlers.set(name, handler));
  const island = new CompanyIsland(services, (id) => services.pwa.revoke(id));
  await island.start();
  const team = [people.save({ name: 'Ann' }), people.save({ name: 'Bob', role: 'ceo' })];
  const users = [1, ...team.map(({ id }) => numbers.userOf(id)?.n ?? 0)];

  const made: Made[] = [];
  const removed = new Set<string>();
  const story: string[] = [];
  const make = (): Made => {
    const { publicKey, privateKey } = newKeyPair();
    const id = `dev_${String(made.length).padStart(12, '0')}`;
    const sign = (text: string) => toBase64Url(signData(privateKey, Buffer.from(text)));
    const key = toBase64Url(rawPublicKey(publicKey));
    made.push({ id, key, sign, kind: below(4) === 0 ? 'phone' : 'pc', user: pick(users) });
    return made.at(-1)!;
  };
  const signers = () => [...made, { key: island.selfKey, sign: signHere }];
  const signHere = (text: string) => toBase64Url(services.identity.sign(Buffer.from(text)));
  const nameOf = (key: string) => made.findIndex((device) => device.key === key);

  const vouch = async () => {
    const device = below(4) === 0 && made.length > 0 ? pick(made) : make();
    const signer = pick(below(4) === 0 ? signers() : signers().filter(({ key }) => liveDevice(numbers, key)));
    const row = { n: 500 + made.length, user: device.user, kind: device.kind, name: device.id, addedAt: 1 };
    const said = { device: { ...row, key: device.key, ref: device.id }, by: signer.key };
    const isIn = await island.admit([{ ...said, sig: signer.sign(rowText(said)) }], {
      publicKey: device.key,
      deviceId: device.id,
      kind: device.kind,
    });
    story.push(`${nameOf(signer.key)} vouches for ${nameOf(device.key)} of ${device.user}: ${isIn}`);
  };
  const hearOfRemoval = async () => {
    const leaders = made.filter(({ key }) => ceoDevice(numbers, key));
    const [device, by] = [pick(made), pick(leaders.length > 0 && below(4) > 0 ? leaders : made)];
    const kept = made.filter(() => below(2) === 0).map(({ key }) => key);
    const removal = { key: device.key, at: clock.now() + story.length, by: by.key, kept };
    const signed = { ...removal, sig: by.sign(removalText(removal)), keptSig: by.sign(keptText(removal)) };
    if (ceoDevice(numbers, by.key)?.kind === 'pc') removed.add(device.key);
    story.push(`${nameOf(by.key)} removes ${nameOf(device.key)}, keeps ${kept.map(nameOf)}`);
    await handlers.get('company.state')?.({ removed: [signed] }, by.id, new AbortController().signal);
  };
  const removeHere = async () => {
    const gone = made.filter(({ id }) => below(made.length) === 0 && services.pcs.store.get(id));
    const stay = made.filter((device) => liveDevice(numbers, device.key) && !gone.includes(device));
    await island.remove(gone.map(({ id }) => id));
    for (const { key } of gone) removed.add(key);
    story.push(`removed here: ${gone.map(({ key }) => nameOf(key))}`);
    // The owner took out those, and nobody else.
    for (const { key } of stay) if (!liveDevice(numbers, key)) throw new Error(`${nameOf(key)} went along unasked`);
  };
  const place = async () => {
    const person = pick(team);
    const role = pick(['ceo', 'member'] as const);
    if (people.get(person.id)?.status === 'revoked') return;
    if (below(8) === 0) people.revoke(person.id);
    else people.save({ id: person.id, role });
    story.push(`${person.name}: ${people.get(person.id)?.status} ${role}`);
  };

  try {
    for (let step = 0; step < steps; step++) {
      await pick(made.length === 0 ? [vouch] : [vouch, vouch, vouch, vouch, vouch, hearOfRemoval, removeHere, place])();
      for (const { key } of made) {
        const device = liveDevice(numbers, key);
        if (!device) continue;
        const voucher = numbers.device(device.addedBy ?? 0);
        if (removed.has(key)) throw new Error(`${nameOf(key)} was removed and is in`);
        if (!voucher || (voucher.key !== island.selfKey && !liveDevice(numbers, voucher.key)))
          throw new Error(
            `${nameOf(key)} is in on the word of ${voucher ? nameOf(voucher.key) : 'nobody'}, who is out`,
          );
        if (voucher.kind !== 'pc') throw new Error(`${nameOf(key)} is in on the word of a phone`);
      }
    }
  } catch (error) {
    throw new Error(`Company ${seed}: ${(error as Error).message}\n${story.join('\n')}`, { cause: error });
  } finally {
    island.stop();
    vi.restoreAllMocks();
  }
  expect(services.log.problems()).toEqual([]);
}

test('nobody is in without somebody who is in and let them in, whatever is removed, demoted or vouched for', async () => {
  for (let seed = 1; seed <= companies; seed++) await play(seed);
}, 600_000);
