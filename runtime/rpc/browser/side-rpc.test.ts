import { expect, test, vi } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { know, pc } from '../../devices/mesh/mesh.test-support.ts';
import { registerPanePeers } from '../../pane/shares/pane-peers.ts';
import { registerViewPeers } from './view-peers.ts';

test("a website in the owner's window is seen and used from elsewhere by those whom it is shared with", async () => {
  const { services, ann } = await testCompany();
  const [home, laptop] = [await pc('Home', services), await pc('Laptop')];
  const laptopId = know(home, laptop);
  const homeId = know(laptop, home);
  for (const each of [services, laptop.services]) {
    registerPanePeers(each);
    registerViewPeers(each);
  }
  const state = { tab: 'web-a', at: 1 };
  const pulled = vi.fn(async () => ({ state }));
  const there = laptop.services;
  there.sideView.pull = pulled as never;
  there.sideView.nav = vi.fn(async () => {});
  there.host.sideBrowser = async () => ({ ok: true, tab: 'web-b' });
  there.sideTabs.putTab('global', { id: 'web-a', url: 'https://example.com/' });
  const tab = { tab: 'web-a', device: laptopId };

  const view = { width: 150.4, height: 5000 };
  expect(await callMethod(services, 'side.pull', { ...tab, view }, callers.phone)).toMatchObject({ state });
  expect(pulled.mock.lastCall).toMatchObject([
    { view: 'web-a', gapMs: 300, size: { width: 200, height: 4096 } },
    { maxBytes: 1_048_576 },
    {},
  ]);
  await callMethod(services, 'side.nav', { ...tab, action: 'back' });
  expect(there.sideView.nav).toHaveBeenCalledWith('web-a', { action: 'back' }, undefined);
  const open = (url: string) => callMethod(services, 'side.open', { url, device: laptopId });
  expect(await open('example.org')).toEqual({ ok: true, tab: 'web-b' });
  await expect(open('https://me:pw@example.org')).rejects.toThrow('without credentials');
  await expect(callMethod(services, 'side.open', { url: 'example.org' })).rejects.toThrow('lives in Tamsel');
  await expect(callMethod(services, 'side.pull', { tab: 't1' })).rejects.toThrow('tab must be');

  services.people.isLive = () => true;
  const annSees = () => callMethod(services, 'side.pull', tab, callers.colleague(ann));
  await expect(annSees()).rejects.toThrow('That tab is not shared with you.');
  there.people.adopt({ ref: ann, name: 'Ann' });
  const [entry] = there.sideTabs.sharedSideTabs().spaces.global?.tabs ?? [];
  // Shown in her pane, yet the PC that has the tab decides.
  services.sideTabs.putTab(`person:${ann}`, { ...entry, id: entry?.id ?? '' });
  await expect(annSees()).rejects.toThrow('That is not shared with you.');
  await there.paneShares.share({ ...entry, id: entry?.id ?? '' }, { add: [ann] });
  expect(await annSees()).toMatchObject({ state });
  await callMethod(services, 'side.nav', { ...tab, action: 'reload' }, callers.colleague(ann));
  expect(there.sideView.nav).toHaveBeenLastCalledWith('web-a', { action: 'reload' }, 'example.com');
  expect(there.devices.isOnline(homeId)).toBe(true);
});
