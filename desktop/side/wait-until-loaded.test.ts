import { expect, test } from 'vitest';
import { FakeWebTab } from '../platform/fake/fake-web-tabs.ts';
import { SideTabSession } from './session/side-tab-session.ts';
import { waitUntilLoaded } from './wait-until-loaded.ts';

test('nobody waits for a page that asked something before', async () => {
  const tab = new SideTabSession('web-1', new FakeWebTab(), { onPerson() {}, onPick() {} });
  tab.dialog = { type: 'beforeunload', message: '' };
  const longest = 2 ** 31 - 1;
  expect(await waitUntilLoaded(tab, longest)).toBe(false);
});
