import { expect } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ScriptedDevice } from './scripted-device.ts';

/** Dana's PC, and where other devices reach it. */
export async function company(running?: RuntimeProcess) {
  const home = running ?? (await launchRuntime({ peer: 'lan' }));
  await home.call('settings.update', {
    profile: { name: 'Dana', company: 'Acme' },
    devices: { peerPort: 0 },
    onboarding: { completed: true, step: 'done' },
  });
  const ownAddress = async () => (await home.call('devices.list'))[0]?.addresses[0];
  await expect.poll(ownAddress).toBeTruthy();
  await expect.poll(async () => (await home.call('remote.state')).self.companyId).toBeTruthy();
  const url = (await ownAddress()) ?? '';
  return {
    home,
    url,
    pc: (id?: string) => new ScriptedDevice(url, id),
    phone: () => new ScriptedDevice(url, undefined, 'phone'),
  };
}

export async function ask(home: RuntimeProcess, device: ScriptedDevice) {
  const { companyId = '' } = (await home.call('remote.state')).self;
  const asked = await device.ask(companyId);
  const request = (await home.call('remote.state')).incoming.find(({ code }) => code === asked.code);
  return { asked, id: request?.id };
}

/** As a new person's device, or as one of `user`, which is a number. */
export async function join(home: RuntimeProcess, device: ScriptedDevice, owner: object | number) {
  const { asked, id } = await ask(home, device);
  await home.call('remote.decide', {
    id,
    accept: true,
    ...(typeof owner === 'number' ? { user: owner } : { newPerson: owner }),
  });
  return device.collect(asked);
}
