import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { ownPcs, sayYes, twoPcs } from './two-pcs.ts';

test("an agent's browser is watched and used on a colleague's PC until it is taken back", async () => {
  const site = createServer((_, response) => {
    response.setHeader('content-type', 'text/html').end('<title>Shop</title><h1>Basket</h1>');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void site.close());
  const [home, anns] = await twoPcs();
  const { companyId = '' } = (await home.call('remote.state')).self;
  await anns.call('remote.connect', { code: companyId, name: 'Ann' });
  const [request] = (await home.call('remote.state')).incoming;
  await home.call('remote.decide', { id: request?.id, accept: true });
  await sayYes(anns);
  const annsPc = async () =>
    (await home.call('devices.list')).filter((device) => device.kind === 'pc').find(({ self }) => !self);
  await expect.poll(async () => (await annsPc())?.status, { timeout: 15_000 }).toBe('online');
  const ann = (await annsPc())?.personId ?? '';

  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  await home.call('browser.takeover', { agentId, on: true, url });
  const entry = { id: `agent:${agentId}`, panel: 'agent', agentId };
  expect(await home.call('pane.share', { entry, people: [ann] })).toEqual({ ok: true, people: [ann] });
  const pane = async () => (await anns.call('tabs.get')).spaces.global?.tabs ?? [];
  const shown = await pane();
  expect(shown).toMatchObject([entry]);

  const pull = (after = {}) => anns.call('browser.pull', { agentId, after });
  const picture = async () => {
    const { state, frame } = await pull();
    return { title: state.tabs[0]?.title, tab: state.tab, isPicture: frame?.data.startsWith('/9j/') };
  };
  await expect.poll(picture, { timeout: 15_000 }).toEqual({ title: 'Shop', tab: 't1', isPicture: true });
  const type = () => anns.call('browser.input', { agentId, tab: 't1', input: { kind: 'text', text: 'a' } });
  await expect(type()).rejects.toThrow('Dana uses this browser now. Take it over');
  const { takeover } = await anns.call('browser.takeover', { agentId, on: true, seat: 'window1' });
  expect(takeover?.by).toMatchObject({ person: ann, name: 'Ann', window: 'window1' });
  expect((await home.call('browser.pull', { agentId })).state).toMatchObject({ takeover });
  await type();
  expect(await anns.call('browser.navigate', { agentId, url: `${url}?page=2` })).toMatchObject({
    tabs: [{ url: `${url}?page=2` }],
  });

  await home.call('pane.share', { entry, people: [] });
  await expect.poll(pane).toEqual([]);
  await expect(pull()).rejects.toThrow('That is not shared with you.');
  // Whoever puts the tab back on their own PC sees no more by it.
  await anns.call('tabs.set', { spaces: { global: { tabs: shown } } });
  await expect(pull()).rejects.toThrow('That is not shared with you.');
});

test("an agent's browser on another own PC is followed by events here", async () => {
  const [home, laptop] = await ownPcs();
  const { id: agentId } = await home.call('agents.create', { name: 'Mara' });
  const { id: homeId } = (await laptop.call('devices.list')).find(({ self }) => !self)!;
  await home.call('browser.takeover', { agentId, on: true, url: 'about:blank' });
  // A tab that was put there tells where its agent is, until PCs share their records.
  const tabs = [{ id: `agent:${agentId}`, panel: 'agent', agentId, device: homeId }];
  await laptop.call('tabs.set', { spaces: { global: { tabs } } });

  const page = await laptop.connect();
  const { state } = await page.call('browser.subscribe', { agentId });
  expect(state).toMatchObject({ open: true, takeover: { by: { person: 'human' } } });
  const heard = (event: 'browser.view' | 'browser.frame') => page.heard(event).at(-1);
  await expect.poll(() => heard('browser.frame'), { timeout: 15_000 }).toMatchObject({ agentId, held: true });
  await laptop.call('browser.takeover', { agentId, on: true, seat: 'window1' });
  await expect.poll(() => heard('browser.view')).toMatchObject({ takeover: { by: { window: 'window1' } } });
  await expect(laptop.call('browser.pull', { agentId }, laptop.launchToken)).rejects.toThrow('names no agent');
  await laptop.call('browser.takeover', { agentId, on: false });
});
