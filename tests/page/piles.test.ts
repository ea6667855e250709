import { expect, test } from 'vitest';
import { company, join } from '../devices/danas-company.ts';
import { seriousProblems } from './accessibility.ts';
import { openPage } from './browser.ts';

interface Lists {
  users: { n: number; name: string }[];
  devices: { n: number; user: number }[];
}

const held = '{"seen":{},"users":[],"devices":[]}';

test('what a bent device of a colleague leaves by the thousand is one card, and goes with one press', async () => {
  const { home, pc } = await company();
  const bens = pc();
  await join(home, bens, { name: 'Ben' });
  const link = await bens.dial();
  const lists = (await link.call('sync.lists', { users: [], devices: [] }, held)) as Lists;
  await link.call('sync.have', { seen: {}, all: {} }, held);
  const user = lists.users.find(({ name }) => name === 'Ben')?.n;
  const device = lists.devices.find((one) => one.user === user)?.n;
  const members = ['human', 'owner'].map((member_id) => ({ member_id, kind: 'human', joined_at: 0, left_at: null }));
  const units = Array.from({ length: 1500 }, (_, n) => {
    const id = `${user}.${device}.${n + 100}`;
    return { k: 'conversations', id, v: id, at: Date.now(), s: { id, title: `Buy ${n}`, created_at: n, members } };
  });
  const before = (await home.call('chats.list')).length;
  await link.call('sync.units', { units }, held);
  expect((await home.call('chats.list')).length - before).toBe(60);

  const page = await openPage(home, { route: '/tasks' });
  await page.getByText("Ben's PC has left 1,440 chats").waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await page.waitForTimeout(500);
  await page.getByRole('button', { name: 'Remove them' }).click();
  await page.getByText('has left').waitFor({ state: 'hidden' });
  await link.call('sync.units', { units }, held);
  expect([await home.call('people.piles'), (await home.call('chats.list')).length - before]).toEqual([[], 60]);
});
