import { expect, test } from 'vitest';
import { remoteTabId } from '../../../../common/records/side-tabs.ts';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';

const idsIn = ({ sideTabs }: TestPc, space = 'global') => sideTabs.layout()?.[space]?.tabs.map(({ id }) => id) ?? [];

test('the person’s panes show the same tabs, and a website closed elsewhere stays closed', async () => {
  const { home, laptop, meet } = await twoPcs(({ sideTabs }) => {
    sideTabs.putTab('global', { id: 'web-a', url: 'https://example.com/' });
    sideTabs.putTab('global', { id: 'file:/plan.md', panel: 'file', path: '/plan.md' });
  });
  expect(await meet()).toEqual([]);
  const pc = home.sideTabs.deviceId;
  const [site, file] = [remoteTabId(pc, 'web-a'), `file@${pc}:/plan.md`];
  expect(idsIn(laptop)).toEqual([site, file]);

  laptop.sideTabs.putTab('global', { id: 'web-b', url: 'https://example.org/' });
  laptop.sideTabs.removeTab(site);
  home.sideTabs.putTab('agent:1.2.1', { id: 'tasks', panel: 'tasks' });
  await meet();
  expect([idsIn(home), idsIn(laptop)]).toEqual([
    ['file:/plan.md', remoteTabId(laptop.sideTabs.deviceId, 'web-b')],
    [file, 'web-b'],
  ]);
  expect(idsIn(laptop, 'agent:1.2.1')).toEqual(['tasks']);
});
