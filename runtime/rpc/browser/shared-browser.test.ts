import { expect, test, vi } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { know, pc } from '../../devices/mesh/mesh.test-support.ts';
import { registerPanePeers } from '../../pane/shares/pane-peers.ts';
import { eventVisibleToColleague } from '../callers/colleague-events.ts';
import { registerViewPeers } from './view-peers.ts';

const frame = { agentId: '', tab: 't1', data: 'jpeg', width: 8, height: 6, at: 2 };

/** Mara has a browser open on Dana's PC; Ann, who works for Dana, sits at a PC of her own. */
async function watched() {
  const { services, ann, mara, theo, chat } = await testCompany();
  const state = { agentId: mara, open: true, tabs: [], live: true, at: 1 };
  const asked = vi.fn(async (_viewer: object, _request: object, _signal: AbortSignal) => ({ state, frame }));
  services.browserPull.pull = asked;
  services.browserView.steer = async () => state;
  services.people.isLive = () => true;
  const entry = { id: `agent:${mara}`, panel: 'agent', agentId: mara };
  const call = (method: string, params: object) => callMethod(services, method, params, callers.colleague(ann));
  return { services, ann, mara, theo, chat, asked, entry, call, state };
}

test("a colleague sees and uses an agent's browser as long as it is shared with them", async () => {
  const { services, ann, mara, theo, chat, asked, entry, call, state } = await watched();
  const refused = "That agent's browser is not shared with you.";
  const pull = () => call('browser.pull', { agentId: mara });
  await expect(pull()).rejects.toThrow(refused);

  await callMethod(services, 'pane.share', { entry, people: [ann] });
  expect(await pull()).toMatchObject({ frame });
  await expect(call('browser.pull', { agentId: theo })).rejects.toThrow(refused);
  const surfaces = [mara, theo].map((id) => `agent:${id}/t1`);
  const hears = (surface = '') =>
    eventVisibleToColleague(services, callers.colleague(ann), 'system', 'pointers.changed', { surface, points: [] });
  expect(surfaces.map(hears)).toEqual([true, false]);
  const [seen, unseen] = surfaces.map((surface) => call('pointers.list', { surface }));
  expect(await seen).toMatchObject({ points: [] });
  await expect(unseen).rejects.toThrow('only in the browsers of your chats');
  expect(await call('browser.navigate', { agentId: mara, action: 'reload' })).toEqual(state);
  await expect(call('browser.navigate', { agentId: mara, window: 'show' })).rejects.toThrow('only be shown on the PC');

  // An agent would press "Pay" past the question that its tools ask.
  const input = { agentId: mara, tab: 't1', input: { kind: 'text', text: 'a' } };
  await expect(callMethod(services, 'browser.input', input, callers.agent(mara))).rejects.toThrow('own step');
  const away = () => callMethod(services, 'browser.navigate', { agentId: mara, action: 'back' }, callers.agent(mara));
  expect(await away()).toEqual(state);
  services.browsers.takeovers.start(mara);
  await expect(away()).rejects.toThrow('has taken over my browser');
  // Taken back while Ann waits for the next picture.
  asked.mockImplementationOnce(async () => {
    await callMethod(services, 'pane.share', { entry, people: [] });
    return { state, frame };
  });
  await expect(pull()).rejects.toThrow(refused);

  services.sideTabs.putTab(`chat:${chat([mara])}`, entry);
  await expect(pull()).rejects.toThrow(refused);
  services.sideTabs.putTab(`chat:${chat([mara], { people: [ann] })}`, entry);
  expect(await pull()).toMatchObject({ frame });
});

test('another PC watches for whoever sits at it, and no longer than they may', async () => {
  const { services, ann, mara, asked, entry } = await watched();
  const [home, laptop, anns] = [await pc('Home', services), await pc('Laptop'), await pc("Ann's")];
  know(home, laptop);
  know(home, anns, { personId: ann });
  const homeId = know(laptop, home);
  know(anns, home, { joinedAs: 'employee' });
  registerViewPeers(services);
  const ask = ({ services: { devices } }: typeof home, more = {}) =>
    devices.call(homeId, 'browser.pull', { agentId: mara, maxBytes: 4_194_304, ...more });

  expect(await ask(laptop)).toMatchObject({ frame });
  const laptopId = laptop.services.identity.deviceId;
  const viewer = { view: mara, caller: `${laptopId}/owner`, gapMs: 500 };
  expect(asked.mock.lastCall?.slice(0, 2)).toMatchObject([viewer, { maxBytes: 1_048_576 }]);
  await ask(laptop, { via: 'dev_phone' });
  expect(asked.mock.lastCall?.[0]).toMatchObject({ caller: `${laptopId}/dev_phone`, gapMs: 1000 });

  const notShared = 'That is not shared with you.';
  await expect(ask(laptop, { for: ann })).rejects.toThrow(notShared);
  await expect(ask(anns, { for: 'human' })).rejects.toThrow(notShared);
  registerPanePeers(anns.services);
  await services.paneShares.share(entry, { people: [ann] });
  expect(await ask(anns)).toMatchObject({ frame });
  services.people.revoke(ann);
  await expect(ask(anns)).rejects.toThrow();
});
