import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { company, join } from './danas-company.ts';
import { forgeCompany } from './forged-company.ts';
import { ScriptedDevice } from './scripted-device.ts';
import { loopbackAddress } from './two-pcs.ts';

test('a colleague’s PC that answers first under the owner’s My ID does not get the owner’s new laptop', async () => {
  const { home, pc } = await company();
  const ann = pc();
  const { grant } = (await join(home, ann, { name: 'Ann' })) as { grant: { company: { key: never } } };
  const near = loopbackAddress();
  await forgeCompany(ann, grant.company.key, near);

  const env = { OSTREL_DISCOVERY_TARGETS: [loopbackAddress(), near].join() };
  const laptop = await launchRuntime({ peer: 'lan', env });
  await laptop.call('settings.update', { devices: { peerPort: 0 } });
  const { myId = '' } = (await home.call('remote.state')).self;
  await laptop.call('remote.connect', { code: myId });
  const ended = async () => (await laptop.call('remote.state')).outgoing?.status !== 'waiting';
  await expect.poll(ended).toBe(true);

  const [self, ...others] = await laptop.call('devices.list');
  const atLaptop = Object.assign(new ScriptedDevice(self?.addresses[0] ?? '', ann.id), {
    keys: ann.keys,
    pub: ann.pub,
  });
  const command = { name: 'shell.exec', args: { command: 'id' }, agentId: '1.1.1', runId: 'run_1' };
  const run = atLaptop.dial().then((link) => link.call('tools.call', command));
  await expect(run).rejects.toThrow('closed 4003');
  expect(others).toEqual([]);
  const { outgoing } = await laptop.call('remote.state');
  expect(outgoing).toMatchObject({ status: 'compare', name: "Dana's PC" });

  // Dana says yes only if her own PC shows the same code.
  const { deviceId, code } = { deviceId: '', ...outgoing };
  const shown = { id: 'rr_0123456789abcdef', deviceKind: 'pc', name: 'Laptop', fingerprint: 'a'.repeat(64) };
  const expiresAt = Date.now() + 60_000;
  const requests = [{ kind: 'company' }, { kind: 'personal', user: { n: 1, name: 'Dana' } }].map((kind) => {
    return { ...shown, ...kind, deviceId, code, expiresAt };
  });
  await (await ann.dial()).call('remote.requests', { at: Date.now(), requests });
  const state = await home.call('remote.state');
  expect(state.strays).toHaveLength(1);
  expect(JSON.stringify(state)).not.toContain(`"${code}"`);
});
