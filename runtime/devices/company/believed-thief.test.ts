import { expect, onTestFinished, test, vi } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { liveDevice } from './company-rights.ts';
import { Company } from './liars/company.test-support.ts';
import type { HonestPc } from './liars/honest-pc.test-support.ts';
import { KeyHolder } from './liars/key-holder.test-support.ts';
import { removeDevices } from './remove-devices.ts';
import { keptText, removalText } from './signed-formats.ts';

/** The owner's PCs, and Ann's. */
async function pcsOfCompany() {
  const company = new Company(tempFolder());
  onTestFinished(() => company.stop());
  const pcs: HonestPc[] = [];
  for (const name of ['Home', 'Office', 'Studio', 'Laptop', 'Anns']) pcs.push(await company.add(name));
  const [home, office, studio, laptop, anns] = pcs as [HonestPc, HonestPc, HonestPc, HonestPc, HonestPc];
  for (const pc of [office, studio, laptop]) await company.join(pc, home, { person: 'human' });
  await company.join(anns, home, { newName: 'Ann' });
  await company.meetAll();
  const remove = async (at: HonestPc, { self }: HonestPc) => {
    company.time += minuteMs;
    await removeDevices(at.services, at.island, [self.id]);
  };
  /** Whom the PC lets in. */
  const letsIn = ({ services, island }: HonestPc) =>
    pcs
      .filter(({ self }) => liveDevice(services.numbers, self.key) && !island.isRemoved(self.key))
      .map(({ name }) => name);
  return { company, home, office, studio, laptop, anns, remove, letsIn };
}

/** Home has removed the stolen laptop. These were off, and met first the laptop, which has removed Home. */
async function deceived(...names: ('office' | 'studio' | 'anns')[]) {
  const all = await pcsOfCompany();
  const { company, home, studio, laptop, remove } = all;
  await remove(home, laptop);
  if (!names.includes('studio')) await company.meet(home, studio);
  await remove(laptop, home);
  for (const name of names) await company.meet(laptop, all[name]);
  return all;
}

/** What a PC tells its person meanwhile. */
function noticesOf({ services }: HonestPc) {
  const notify = vi.fn();
  Object.assign(services, { notifications: { notify } });
  return notify;
}

test('a PC that believes a stolen laptop has no other believe it', async () => {
  const { company, home, office, studio, letsIn } = await deceived('office');
  expect(letsIn(office)).toEqual(['Office', 'Studio', 'Laptop', 'Anns']);
  await company.meet(office, studio);
  await company.meet(studio, home);
  for (const pc of [home, studio]) expect(letsIn(pc)).toEqual(['Home', 'Office', 'Studio', 'Anns']);
});

test('its person is asked which of the two they still have, and lets that one in again', async () => {
  const { company, home, office, studio, laptop, letsIn, remove } = await deceived('office');
  const notify = noticesOf(office);
  await company.meet(office, home);
  expect(notify).not.toHaveBeenCalled();
  company.time += 2 * minuteMs;
  await company.meet(office, home);
  expect(notify).toHaveBeenCalledWith('this PC', expect.objectContaining({ title: 'Do you still have Home?' }));

  // Not while the laptop is in.
  office.island.takeBack(laptop.self.id, [home.self.id]);
  expect(letsIn(office)).not.toContain('Home');
  await remove(office, laptop);
  office.island.takeBack(laptop.self.id, [home.self.id]);
  expect(await company.meetAll()).toEqual([]);
  for (const pc of [home, office, studio]) expect(letsIn(pc)).toEqual(['Home', 'Office', 'Studio', 'Anns']);
});

test('they are asked again when the laptop is out, however many made-up devices it has removed since', async () => {
  const { company, home, office, studio, laptop, remove, letsIn } = await deceived('office');
  const removed = Array.from({ length: 256 }, () => {
    const said = { key: new KeyHolder('Nobody').key, at: company.time, by: laptop.self.key };
    return { ...said, kept: [], sig: laptop.self.sign(removalText(said)), keptSig: laptop.self.sign(keptText(said)) };
  });
  await company.receive(office, laptop.self, 'company.state', { removed });
  await remove(office, laptop);
  const notify = noticesOf(office);
  for (let meetings = 0; meetings < 2; meetings++) {
    await company.meet(office, home);
    company.time += 2 * minuteMs;
  }
  expect(notify).toHaveBeenCalledWith('this PC', expect.objectContaining({ title: 'Do you still have Home?' }));
  expect(office.services.devices.hooks.company?.disputedBy?.(office.self.key)).toMatchObject([{ name: 'Home' }]);
  await office.island.believe(office.self.id, [home.self.id]);
  expect(await company.meetAll()).toEqual([]);
  for (const pc of [home, office, studio]) expect(letsIn(pc)).toEqual(['Home', 'Office', 'Studio', 'Anns']);
});

test('once they have said so on one PC, it holds on their others and on those of colleagues', async () => {
  const { company, home, office, studio, laptop, anns, remove, letsIn } = await deceived('office', 'studio', 'anns');
  await remove(studio, laptop);
  studio.island.takeBack(laptop.self.id, [home.self.id]);
  expect(await company.meetAll()).toEqual([]);
  for (const pc of [home, office, studio, anns]) expect(letsIn(pc)).toEqual(['Home', 'Office', 'Studio', 'Anns']);
});

test('a member is asked what the owner can tell them, and lets the owner’s PC in again', async () => {
  const { company, home, laptop, anns, letsIn } = await deceived('anns');
  const notify = noticesOf(anns);
  for (let meetings = 0; meetings < 2; meetings++) {
    await company.meet(anns, home);
    company.time += 2 * minuteMs;
  }
  const body = expect.stringContaining('Ask CEO in person or by phone.');
  expect(notify).toHaveBeenCalledWith('this PC', expect.objectContaining({ title: 'Does CEO still have Home?', body }));

  const believe = () => anns.island.believe(laptop.self.id, [home.self.id]);
  await believe();
  await expect(believe()).rejects.toThrow('No PC that it removed');
  expect(await company.meetAll()).toEqual([]);
  expect(letsIn(anns)).toEqual(['Home', 'Office', 'Studio', 'Anns']);
});

test('the word that a PC gave to whoever asked in another’s name ends nothing once somebody hands it on', async () => {
  const { company, home, studio, laptop, anns, remove } = await pcsOfCompany();
  await remove(laptop, home);
  await company.meet(laptop, studio);
  const said = { key: home.self.key, at: company.time, by: studio.self.key };
  const given = { ...said, sig: studio.self.sign(removalText(said)) };
  const tell = (from: HonestPc, removal: object) =>
    company.receive(home, from.self, 'company.state', { removed: [removal] });
  await tell(anns, given);
  expect(home.isOut).toBe(false);

  // What its person did is signed as a whole, and reaches Home by way of anybody.
  const kept: string[] = [];
  await tell(anns, { ...given, kept, keptSig: studio.self.sign(keptText({ ...said, kept })) });
  expect(home.isOut).toBe(true);
});

test('a removed PC that asks whether it is back has those hear of its removal that were off', async () => {
  const { company, home, studio, laptop, remove, letsIn } = await pcsOfCompany();
  await remove(home, laptop);
  const removed = home.island.signed.removals.map((removal) => ({ ...removal }));
  expect(await company.receive(studio, laptop.self, 'company.state', { removed })).toEqual({ ok: true });
  expect(letsIn(studio)).toEqual(['Home', 'Office', 'Studio', 'Anns']);
});

test('a browser that signed in on a PC, and has no key, is in by that PC, and is not said to have lost access', async () => {
  const { company, home, office, studio, laptop, remove } = await pcsOfCompany();
  for (const { name, services } of [home, office, laptop]) {
    const id = `browser on ${name}`;
    services.pcs.store.upsert(testDevice(id, { kind: 'browser', role: 'client', publicKey: undefined }));
    services.pcs.emit(id);
  }
  await company.meetAll();
  const notify = noticesOf(studio);
  await remove(office, laptop);
  await company.meet(office, studio);
  await company.meet(home, studio);
  const { numbers } = studio.services;
  const voucherOf = ({ name }: HonestPc) => numbers.deviceByRef(`browser on ${name}`)?.addedBy;
  expect([home, office].map(voucherOf)).toEqual([home, office].map(({ self }) => numbers.deviceByRef(self.id)?.n));
  expect(notify.mock.calls.map(([, { title }]) => title).filter((title) => title.endsWith('lost access'))).toEqual([]);
});
