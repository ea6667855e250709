import { expect } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { ScriptedDevice } from './scripted-device.ts';

/** Dana's PC, and where other devices reach it. */
export async function company() {
  const home = await launchRuntime({ peer: 'lan' });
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

export async function join(home: RuntimeProcess, device: ScriptedDevice, newPerson: object) {
  const { asked, id } = await ask(home, device);
  await home.call('remote.decide', { id, accept: true, newPerson });
  return device.collect(asked);
}
