import { expect, onTestFinished, test } from 'vitest';
import type { Agent } from '../../../common/records/agent.ts';
import type { DeviceView } from '../../../common/records/device.ts';
import { deviceList } from '../data/devices.ts';
import { agentList } from '../data/organisation.ts';
import { listedPlace } from './named-place.ts';

test('a page elsewhere lists each agent with its PC, and tells PCs of one name apart', () => {
  const pc = { kind: 'pc', name: 'Laptop', status: 'online' };
  deviceList.items.value = [
    { ...pc, id: 'here', self: true },
    { ...pc, id: 'there', pairedAt: 1e12 },
  ] as DeviceView[];
  onTestFinished(() => {
    deviceList.items.value = [];
    agentList.value = [];
  });
  const [own, far] = [
    { id: 'own', name: 'Mara' },
    { id: 'far', name: 'Ben', deviceId: 'there' },
  ] as [Agent, Agent];
  agentList.value = [own];
  expect(listedPlace(own)).toBeUndefined();
  agentList.value = [own, far];
  const names = [own, far].map((agent) => listedPlace(agent)?.name);
  expect(names).toEqual(['Laptop', expect.stringMatching(/^Laptop · .*2001/)]);
});
