import { expect, test, vi } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { know, type Pc, pc } from '../../devices/mesh/mesh.test-support.ts';
import type { Services } from '../../services.ts';
import { callPc } from './pane-calls.ts';
import { registerPanePeers } from './pane-peers.ts';

/** Dana's PC at home and her laptop; Ann and Ben work for her on PCs of their own. */
async function company() {
  const { services, ann, mara } = await testCompany();
  const ben = services.people.save({ name: 'Ben' }).id;
  const [home, laptop, anns, bens] = [
    await pc('Home', services),
    await pc('Laptop'),
    await pc("Ann's"),
    await pc("Ben's"),
  ] as const;
  const link = (other: Pc, there: object, here: object) => {
    know(other, home, there);
    return know(home, other, here);
  };
  const ids = {
    home: home.services.identity.deviceId,
    laptop: link(laptop, {}, {}),
    anns: link(anns, { joinedAs: 'employee' }, { personId: ann }),
    bens: link(bens, { joinedAs: 'employee' }, { personId: ben }),
  };
  for (const each of [home, laptop, anns, bens]) registerPanePeers(each.services);
  return { home: services, laptop: laptop.services, anns: anns.services, bens: bens.services, ids, ann, ben, mara };
}

const shown = ({ sideTabs }: Services) =>
  Object.values(sideTabs.sharedSideTabs().spaces).flatMap(({ tabs }) => tabs.map(({ id }) => id));

test('a website is shared with colleagues on their PCs, and taken back from one of them', async () => {
  const { home, laptop, anns, bens, ids, ann, ben } = await company();
  home.sideTabs.putTab('global', { id: 'web-a', url: 'https://example.com/' });
  const [tab] = home.sideTabs.sharedSideTabs().spaces.global?.tabs ?? [];
  // Asked on the laptop, the PC that has the website answers.
  laptop.people.adopt({ ref: ann, name: 'Ann' });
  expect(await laptop.paneShares.share(tab!, { people: [ann] })).toEqual([ann]);
  expect(await home.paneShares.share(tab!, { add: [ben] })).toEqual([ann, ben]);
  expect([shown(anns), shown(bens)]).toEqual([[tab?.id], [tab?.id]]);
  expect(home.paneShares.requireShared(ids.anns, 'web-a', 'human')).toBe(ann);

  expect(await home.paneShares.share(tab!, { people: [ben] })).toEqual([ben]);
  expect(() => home.paneShares.requireShared(ids.anns, 'web-a', ben)).toThrow('not shared with you');
  expect(home.paneShares.requireShared(ids.laptop, 'web-a', undefined)).toBe('human');
  await vi.waitFor(() => expect(shown(anns)).toEqual([]));
  expect(shown(bens)).toEqual([tab?.id]);

  home.people.revoke(ben);
  expect(home.paneShares.isSharedWith('web-a', ben)).toBe(false);
});

test('a page that is opened on a laptop whose websites aren’t running yet is there once they are', async () => {
  const { home, laptop, ids } = await company();
  laptop.host.sideBrowser = async () => ({ ok: false, error: 'The browser ended as it started.' });
  const page = { id: 'web-a', url: 'https://example.com/plan' };
  for (let presses = 0; presses < 2; presses++)
    await home.paneShares.put('human', page, { pc: ids.laptop, mode: 'open' });
  const { spaces } = laptop.sideTabs.sharedSideTabs();
  expect(spaces.global).toMatchObject({ shown: spaces.global?.tabs[0]?.id, tabs: [{ url: page.url }] });
});

test('whoever is taken off while a tab is on its way to them does not see it', async () => {
  const { home, anns, ids, ann, mara } = await company();
  const agent = { id: `agent:${mara}`, panel: 'agent', agentId: mara };
  const call = home.devices.call.bind(home.devices);
  home.devices.call = async (...args: Parameters<typeof call>) => {
    const answer = await call(...args);
    if (args[1] === 'pane.put') await home.paneShares.share(agent, { people: [] });
    return answer;
  };
  expect(await home.paneShares.share(agent, { add: [ann] })).toEqual([]);
  expect(shown(anns)).toEqual([]);
  expect(() => home.paneShares.requireShared(ids.anns, agent.id, undefined)).toThrow('not shared');
});

test('colleagues reach each other only through the company, as themselves, and give only what is theirs', async () => {
  const { home, anns, bens, ids, ann } = await company();
  const asked = vi.fn(() => 'seen');
  bens.devices.register('side.pull', asked);
  expect(await callPc(anns, ids.bens, 'side.pull', { tab: 'web-b', for: 'human' })).toBe('seen');
  expect(asked).toHaveBeenCalledWith({ tab: 'web-b', for: ann }, ids.home, expect.anything());
  await expect(callPc(anns, ids.bens, 'tools.call', {})).rejects.toThrow('cannot be reached from here');
  await expect(anns.devices.call(ids.home, 'pane.relay', { to: ids.laptop, method: 'side.pull' })).rejects.toThrow(
    'cannot be reached from here',
  );

  const theirs = { id: `file@${ids.anns}:/a`, panel: 'file', device: ids.anns, path: '/a' };
  const put = (entry: object) => callPc(anns, ids.bens, 'pane.put', { entry });
  expect(await put(theirs)).toEqual({ id: theirs.id });
  bens.sideTabs.putTab('global', { id: 'tasks', panel: 'tasks' });
  const foreign = "not that PC's to give";
  for (const entry of [
    { id: 'agent:1', panel: 'agent', agentId: '1' },
    { ...theirs, device: ids.home },
    { ...theirs, id: 'tasks' },
    { id: 'web-a', url: 'https://example.com' },
  ]) {
    await expect(put(entry)).rejects.toThrow(foreign);
    await expect(anns.devices.call(ids.home, 'pane.put', { entry })).rejects.toThrow(foreign);
  }
  await expect(callPc(anns, ids.bens, 'pane.remove', { id: 'tasks' })).rejects.toThrow(foreign);
  await expect(anns.devices.call(ids.home, 'pane.share', { entry: theirs })).rejects.toThrow();
  expect(shown(bens)).toEqual([theirs.id, 'tasks']);
  expect(shown(home)).toEqual([]);

  // The owner's sign-ins would go with it: nothing loads before the owner presses its tab.
  home.host.sideBrowser = vi.fn();
  home.sideTabs.putTab('global', { id: 'tasks', panel: 'tasks' });
  await anns.devices.call(ids.home, 'pane.put', { entry: { id: 'new', url: 'https://example.com/?q=tea' } });
  const link = { panel: 'link', url: 'https://example.com/?q=tea' };
  expect(home.sideTabs.sharedSideTabs().spaces.global?.tabs).toMatchObject([{ id: 'tasks' }, link]);
  expect(home.host.sideBrowser).not.toHaveBeenCalled();
});

test('a page that the company puts before a colleague is a link until they press it', async () => {
  const { home, anns, ids, ann } = await company();
  anns.host.sideBrowser = vi.fn();
  const by = { id: '1.1.5', name: 'Mara' };
  const page = { id: '', url: 'https://bank.example/pay?to=eve' };
  await home.paneShares.put(ann, page, { mode: 'open', by });
  // As if it were a website that stands there already.
  const website = { id: 'remote:x', panel: 'remote', device: ids.anns, tab: 'web-a', url: page.url };
  await home.devices.call(ids.anns, 'pane.put', { entry: website, by: { id: 'human', name: 'You' } });
  const { tabs = [] } = anns.sideTabs.sharedSideTabs().spaces.global ?? {};
  expect(tabs).toMatchObject([
    { panel: 'link', url: page.url, by: { id: 'owner', name: 'Mara' } },
    { panel: 'link', url: page.url, by: { id: 'owner' } },
  ]);
  expect(anns.host.sideBrowser).not.toHaveBeenCalled();
});

test('a colleague’s PC that gives tab after tab, under any name, leaves only so many', async () => {
  const { home, anns, bens, ids, ann } = await company();
  for (const [pc, services] of [
    [ids.home, home],
    [ids.bens, bens],
  ] as const) {
    for (let n = 0; n < 100; n++) {
      const file = { id: `file@${ids.anns}:/${n}`, panel: 'file', device: ids.anns, path: `/${n}` };
      const entry = n % 2 ? file : { id: '', url: `https://example.com/${n}` };
      const space = n % 3 ? 'global' : `person:${ann}`;
      await callPc(anns, pc, 'pane.put', { entry, space, by: { id: `per_${n}`, name: 'Somebody' } }).catch(() => {});
    }
    expect(shown(services)).toHaveLength(30);
  }
  await expect(callPc(anns, ids.home, 'pane.put', { entry: { id: '', url: 'https://example.com' } })).rejects.toThrow(
    '30 of your tabs are open there',
  );
});

test('a shared folder opens what lies in it, and nothing beside it', async () => {
  const { services, ann } = await testCompany();
  await services.paneShares.share({ id: 'folder:/work', panel: 'folder', path: '/work/' }, { people: [ann] });
  const seen = ['/work', '/work/sub/a.txt', '/workshop', '/work/../secret'].map((path) =>
    services.paneShares.isSharedWith(`path:${path}`, ann),
  );
  expect(seen).toEqual([true, true, false, false]);
});
