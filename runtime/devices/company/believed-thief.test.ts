import { expect, onTestFinished, test, vi } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { liveDevice } from './company-rights.ts';
import { Company } from './liars/company.test-support.ts';
import type { HonestPc } from './liars/honest-pc.test-support.ts';
import { removeDevices } from './remove-devices.ts';

/** Home has removed the stolen laptop. Office was off, and met first the laptop, which has removed Home. */
async function deceived() {
  const company = new Company(tempFolder());
  onTestFinished(() => company.stop());
  const pcs: HonestPc[] = [];
  for (const name of ['Home', 'Office', 'Studio', 'Laptop']) pcs.push(await company.add(name));
  const [home, office, studio, laptop] = pcs as [HonestPc, HonestPc, HonestPc, HonestPc];
  for (const pc of [office, studio, laptop]) await company.join(pc, home, { person: 'human' });
  await company.meetAll();
  const remove = async (at: HonestPc, { self }: HonestPc) => {
    company.time += minuteMs;
    await removeDevices(at.services, at.island, [self.id]);
  };
  await remove(home, laptop);
  await company.meet(home, studio);
  await remove(laptop, home);
  await company.meet(laptop, office);
  /** Whom the PC lets in. */
  const letsIn = ({ services, island }: HonestPc) =>
    pcs
      .filter(({ self }) => liveDevice(services.numbers, self.key) && !island.isRemoved(self.key))
      .map(({ name }) => name);
  return { company, home, office, studio, laptop, remove, letsIn };
}

test('a PC that believes a stolen laptop has no other believe it', async () => {
  const { company, home, office, studio, letsIn } = await deceived();
  expect(letsIn(office)).toEqual(['Office', 'Studio', 'Laptop']);
  await company.meet(office, studio);
  await company.meet(studio, home);
  for (const pc of [home, studio]) expect(letsIn(pc)).toEqual(['Home', 'Office', 'Studio']);
});

test('its person is asked which of the two they still have, and lets that one in again', async () => {
  const { company, home, office, studio, laptop, letsIn, remove } = await deceived();
  const notify = vi.fn();
  Object.assign(office.services, { notifications: { notify } });
  await company.meet(office, home);
  expect(notify).not.toHaveBeenCalled();
  company.time += 2 * minuteMs;
  await company.meet(office, home);
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ title: 'Do you still have Home?' }));

  // Not while the laptop is in.
  office.island.takeBack(laptop.self.id, [home.self.id]);
  expect(letsIn(office)).not.toContain('Home');
  await remove(office, laptop);
  office.island.takeBack(laptop.self.id, [home.self.id]);
  expect(await company.meetAll()).toEqual([]);
  for (const pc of [home, office, studio]) expect(letsIn(pc)).toEqual(['Home', 'Office', 'Studio']);
});
