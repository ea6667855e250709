import { expect, test } from 'vitest';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { GateRequest } from '../../security/gate/gate-request.ts';

test('an agent puts its browser in front of people, and takes it away from all of them', async () => {
  const { services, mara, ann, chat } = await testCompany();
  const room = chat([mara]);
  const call = toolsOf(services, mara, { conversationId: room });
  const show = async (args = {}) => (await call('browser.show', args)).text;
  const url = 'https://shop.example/list';
  services.browsers.viewOf = () => ({ active: { url: () => url }, tabs: [] }) as never;
  const asked: GateRequest[] = [];
  const gateAll = services.security.gateAll.bind(services.security);
  services.security.gateAll = async (requests) => {
    asked.push(...requests.filter(({ eachTime }) => eachTime));
    return gateAll(requests.map((request) => ({ ...request, eachTime: undefined })));
  };
  const panes = () => Object.keys(services.sideTabs.sharedSideTabs().spaces);

  expect(await show({ share: ['all'] })).toMatch(
    /^My browser is now a tab in the CEO's side pane on .*Also shared with Ann\.$/,
  );
  expect(asked).toMatchObject([{ wish: 'show Ann shop.example, signed in as you', names: { shown: 'shop.example' } }]);
  expect(asked[0]?.about).toContain('Ann will see shop.example as you see it, signed in as you');
  expect(await show({ chatId: room })).toContain("the CEO's side pane");
  expect(await show({ where: 'chat' })).toContain("this chat's area");
  expect(panes()).toEqual(['global', `person:${ann}`, `chat:${room}`]);
  expect(services.paneShares.isSharedWith(`agent:${mara}`, ann)).toBe(true);
  for (const wish of [{ person: 'per_nobody' }, { share: ['Ann'] }])
    expect(await show(wish)).toMatch(/^Person not found/);
  for (const wish of [{ where: 'chat', share: [ann] }, { chatId: chat([mara]) }])
    expect(await show(wish)).toMatch(/^Nothing was shown/);

  expect(await show({ back: true })).toBe('Took my browser back (3 places).');
  expect(services.paneShares.isSharedWith(`agent:${mara}`, ann)).toBe(false);
  expect([panes(), await show({ back: true })]).toEqual([[], 'My browser was in no side pane.']);
});

test('an agent of another company is promised no wake there', async () => {
  const { services } = await testCompany();
  const bakery = { kind: 'company', id: 'bakery', name: 'Bakery' } as const;
  const request = { name: 'browser.show', args: {}, agentId: '1.1.1' };
  const { content } = await services.tools.callAsGuest(request, bakery, new AbortController().signal);
  expect(content).toMatchObject([{ text: expect.stringMatching(/can take my browser over\.$/) }]);
});
