import { expect, test } from 'vitest';
import type { DeviceStatus } from '../../../../common/devices/device-status.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import type { ReachablePhone } from '../../../devices/phones/list-phones.ts';
import { companiesAndPcsLine, phonesLine } from './live-environment.ts';

test('other PCs are named once they are paired, with what happens to the agent while its own is off', async () => {
  const { services, mara } = await testCompany();
  const link = (id: string, status: DeviceStatus) => services.pcs.store.upsert(testDevice(id, { status }));
  const line = (homes?: string[]) =>
    companiesAndPcsLine(services, { ...services.agents.require(mara), homes }, new Set());
  link('Stranger', 'pairing');
  expect(line()).toBe('');
  link('Laptop', 'offline');
  expect(line()).toMatch(/Linked PCs: (\d+ )?Laptop \(offline\) – .* is off a PC I am at home on goes on with me/);
  expect(line([services.pcs.self()!.id])).toMatch(/is off I wait for it/);
});

test('a phone is named with the way it is reached', () => {
  const phones: ReachablePhone[] = [
    { id: '1', name: 'Test', via: 'adb', pc: 'Laptop' },
    { id: '2', name: 'Own', via: 'app', use: 'on' },
  ];
  expect(phonesLine(phones)).toMatch(
    /^Linked phones: Test \(over ADB, on Laptop\), Own \(the person's, Tamsel app, phone use on\) – .*; one on another PC .*; phone\.say .*theirs\.$/,
  );
});
