import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { whatItGets, whatJoiningShares } from '../../common/devices/crossing-texts.ts';
import { plansLabel, type Receiver } from '../../common/devices/crossings.ts';
import type { Log } from '../../machine/log/log.ts';
import { anAccount } from '../../runtime/models/accounts/account.test-support.ts';
import { AccountStore } from '../../runtime/models/accounts/account-store.ts';
import { joinAs, twoPcs } from '../devices/two-pcs.ts';
import { writeFiles } from '../support/folder-files.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { smallTouchTargets } from './accessibility.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';

const silentLog = { info: () => {} } as unknown as Log;
const linked = { timeout: 30_000 };

/** Dana's PC, with something of each kind that a page names when another device joins. */
async function withPrivateThings(former: RuntimeProcess): Promise<RuntimeProcess> {
  await former.stop();
  const folder = join('accounts', 'codex', 'acc_plan');
  const login = { tokens: { account_id: 'dana', refresh_token: 'xqplanxq' }, last_refresh: '2026-01-01T10:00:00Z' };
  writeFiles(former.data, { [join(folder, 'auth.json')]: JSON.stringify(login) });
  former.withData((db) =>
    new AccountStore(db, silentLog).save(
      anAccount({ id: 'acc_plan', provider: 'codex', auth: 'cli', home: join(former.data, folder), state: 'ok' }),
    ),
  );
  const home = await launchRuntime({ data: former.data, env: former.env, peer: 'lan' });
  const { id } = await home.call('chats.create', { title: 'Mine', agentIds: [] });
  await home.call('messages.send', { conversationId: id, body: 'xqchatxq' });
  await home.call('tasks.create', { title: 'xqtodoxq' });
  await home.call('secrets.save', { label: 'Door', kind: 'password', value: 'open sesame' });
  return home;
}

/** What of it lies on the other PC. */
async function arrivedAt(pc: RuntimeProcess): Promise<string[]> {
  const files = readdirSync(pc.data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const text = files.map((file) => readFileSync(join(file.parentPath, file.name), 'latin1')).join('\n');
  const isSecretHere = (await pc.call('secrets.list')).some(({ label }) => label === 'Door');
  return [
    isSecretHere && 'passwords',
    ...['chat', 'todo', 'plan'].map((word) => text.includes(`xq${word}xq`) && word),
  ].filter((word) => word !== false);
}

const all = ['passwords', 'chat', 'todo', 'plan'];

test.each<[as: string, receiver: Receiver, arrives: string[]]>([
  ['Dana', 'ownPc', all],
  ['CEO', 'partnersPc', all],
  ['Member', 'colleaguesPc', []],
  ['Member with plans', 'colleaguesPc', ['plan']],
])(
  '%s: both screens say what a PC gets that joins, and that arrives',
  async (as, receiver, arrives) => {
    const [former, anns] = await twoPcs();
    const home = await withPrivateThings(former);
    await expect.poll(async () => (await home.call('remote.state')).self.findable).toBe(true);
    const { myId, companyId } = (await home.call('remote.state')).self;
    await anns.call('remote.connect', { code: (as === 'Dana' ? myId : companyId) ?? '', name: 'Ann' });
    const profile = await newProfile(phoneScreen);
    const [at, there] = [
      await openPage(home, { route: '/settings/devices', profile: as === 'Dana' ? profile : undefined }),
      await openPage(anns, { route: '/settings/devices', profile: as === 'Dana' ? undefined : profile }),
    ];
    const shoot = (page: typeof at, name: string) =>
      process.env.SHOTS && page.screenshot({ path: `${process.env.SHOTS}/${receiver}-${as.length}-${name}.png` });
    await at.getByRole('button', { name: 'Accept…' }).click();
    if (as === 'CEO') {
      await at.getByRole('combobox', { name: 'Role' }).click();
      await at.getByRole('option', { name: 'CEO' }).click();
    }
    const it = as === 'Dana' ? 'It' : as === 'CEO' ? 'Their PC' : 'A member';
    await at.getByText(whatItGets(receiver, it)).waitFor();
    const plans = at.getByRole('checkbox', { name: plansLabel });
    expect(await plans.count()).toBe(receiver === 'colleaguesPc' ? 1 : 0);
    if (as.endsWith('plans')) await plans.check();
    await shoot(at, 'accept');
    await at.getByRole('button', { name: 'Accept', exact: true }).click();

    const yes = there.getByRole('button', { name: 'Yes' });
    await yes.waitFor();
    await there.getByText(whatJoiningShares(receiver, 'Dana')).waitFor();
    if (as !== 'Dana') expect(await smallTouchTargets(there)).toEqual([]);
    await shoot(there, 'yes');
    await yes.click();

    if (arrives.length > 0) await expect.poll(() => arrivedAt(anns), linked).toEqual(arrives);
    // What comes to everybody comes last.
    const ann = async () => (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id;
    if (receiver === 'colleaguesPc') {
      await expect.poll(ann, linked).toBeDefined();
      const { id } = await home.call('chats.direct', { memberId: (await ann()) ?? '' });
      await expect.poll(async () => (await anns.call('chats.list')).map((chat) => chat.id), linked).toContain(id);
      expect(await arrivedAt(anns)).toEqual(arrives);
    }
  },
  120_000,
);

test('a colleague’s PC has the plans’ sign-ins as long as they are ticked, and drops them when it hears of a removal that it missed', async () => {
  const [former, first] = await twoPcs();
  const home = await withPrivateThings(former);
  await joinAs('member', home, first, 'Ann');
  const ann = async () => (await home.call('people.list')).find(({ name }) => name === 'Ann');
  const tick = async (plans: boolean) => {
    const { id = '', scopes } = (await ann()) ?? {};
    await home.call('people.save', { id, scopes: { ...scopes, plans } });
    await expect.poll(() => arrivedAt(first), linked).toEqual(plans ? ['plan'] : []);
  };
  await tick(true);
  await tick(false);
  await tick(true);

  await first.stop();
  const page = await openPage(home, { route: `/team/person/${(await ann())?.id}` });
  await page.locator('.title-menu button').click();
  await page.getByRole('menuitem', { name: 'Remove access' }).click();
  await page.getByText('choose “Sign out of all devices” on the provider’s website').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/removal.png` });
  await page.getByRole('button', { name: 'Remove access' }).click();
  await expect.poll(async () => (await ann())?.status, linked).toBe('revoked');
  const back = await launchRuntime({ data: first.data, env: first.env, peer: 'lan' });
  await expect.poll(() => arrivedAt(back), linked).toEqual([]);
}, 120_000);
