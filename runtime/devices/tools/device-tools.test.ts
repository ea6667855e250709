import { expect, test, vi } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { connectTool } from './connect-tool.ts';

test('an agent sees which PCs it can work on, and whose work stands still with one of them', async () => {
  const { services, mara, ben } = await testCompany();
  const { pcs, devices, agents } = services;
  pcs.store.upsert(testDevice('laptop', { caps: { wakeKey: 'k', appPhones: ['dev_p'] } }));
  pcs.store.upsert(testDevice('old', { commOnly: true }));
  devices.ping = async (id) => {
    if (id === 'old') throw new Error('offline');
    return { load: { freeMemoryMb: 2048, runs: 3, security: 'secure', otherPcs: 'ask' } } as never;
  };
  agents.update(ben, { homes: ['laptop'] });

  const { structured } = await toolsOf(services, mara)('devices.list');
  expect(structured).toMatchObject({
    meetingServer: 'off',
    devices: expect.arrayContaining([
      expect.objectContaining({ thisPc: true, agents: expect.arrayContaining(['Mara', 'Ben']) }),
      expect.objectContaining({
        name: 'laptop',
        online: true,
        load: { freeMemoryMb: 2048, runs: 3 },
        security: 'secure',
        otherPcs: 'ask',
        caps: { wakeable: true },
      }),
      expect.objectContaining({ name: 'old', online: false }),
    ]),
    oneHome: expect.stringMatching(/^Ben is at home on one PC only: while it is off, it waits/),
  });
});

test('an agent asks to join a company in Trust AI mode alone, and never joins by itself', async () => {
  const { services, mara } = await testCompany();
  const request = { status: 'confirm', name: 'Studio PC', kind: 'company', company: 'Studio North' };
  const connect = vi.fn(async () => request as never);
  services.tools.register(connectTool({ connect }));
  const ask = () => toolsOf(services, mara)('devices.connect', { code: '482 913 076' });
  expect(await ask()).toMatchObject({
    structured: { status: 'confirm', company: 'Studio North', device: 'Studio PC' },
  });
  expect(connect.mock.calls).toEqual([['482 913 076', { agent: true }]]);

  services.settings.update({ security: { mode: 'secure' } });
  expect(await ask()).toMatchObject({ isError: true });
  expect(connect).toHaveBeenCalledTimes(1);
});
