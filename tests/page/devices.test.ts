import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import type { Device } from '../../common/records/device.ts';
import { systemClock } from '../../common/time/clock.ts';
import { PlayedMeetingServer } from '../../fakes/meeting-server/played-meeting-server.ts';
import { DeviceStore } from '../../runtime/storage/devices/device-store.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { ask, company, join } from '../devices/danas-company.ts';
import { joinAs, ownPcs, twoPcs } from '../devices/two-pcs.ts';
import { colleagueToken } from '../support/colleague.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { desktopWindow, newProfile, openPage, phoneScreen, signInAddress } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { finger } from './hands.ts';
import { PhoneApp } from './phone-app.ts';

test('two people compare four digits, and a PC joins the company as a new person’s', async () => {
  const [home, laptop] = await twoPcs();
  const at = await openPage(home, { route: '/settings/devices' });
  const there = await openPage(laptop, { route: '/settings/devices', profile: await newProfile(phoneScreen) });
  const { companyId = '' } = (await home.call('remote.state')).self;

  const field = there.getByLabel('Company ID or My ID');
  await field.fill(companyId.slice(0, 8) + ((Number(companyId[8]) + 1) % 10));
  await expect.poll(() => there.getByText('A digit is off').isVisible()).toBe(true);
  await field.fill(companyId);
  await there.getByRole('button', { name: 'Join' }).click();

  const digits = at.getByRole('img', { name: /^Code \d/ });
  await digits.waitFor();
  expect(await there.getByRole('img', { name: /^Code \d/ }).textContent()).toBe(await digits.textContent());
  await there.getByText('Accept on a device of the company when it shows the same code · Dana’s device').waitFor();
  await at.getByRole('button', { name: 'Accept…' }).click();
  const name = at.getByRole('textbox', { name: 'Name', exact: true });
  const accept = at.getByRole('button', { name: 'Accept', exact: true });
  expect(await name.inputValue()).toBe('Ann');
  // The field there is never left.
  const typed = there.getByLabel('Your name');
  await typed.fill('');
  await typed.pressSequentially('dana');
  await at.getByText('Is it your own device, or that of another Dana?').waitFor();
  expect([await name.inputValue(), await accept.isDisabled()]).toEqual(['dana', true]);
  expect(await seriousProblems(at)).toEqual([]);
  await typed.fill('Ann');
  await expect.poll(() => name.inputValue()).toBe('Ann');
  for (const page of [at, there]) expect(await seriousProblems(page)).toEqual([]);
  expect(await smallTouchTargets(there)).toEqual([]);
  await at.getByText('An existing person').click();
  await expect.poll(() => accept.isDisabled()).toBe(true);
  await at.getByText('A new person').click();
  await accept.click();

  const yes = there.getByRole('button', { name: 'Yes' });
  await yes.waitFor();
  expect([...(await seriousProblems(there)), ...(await smallTouchTargets(there))]).toEqual([]);
  await yes.tap();
  await there.getByText('Joined Dana').waitFor();
  await at.getByText(/^PC · Ann · Online/).waitFor();
});

test('who asks at a colleague’s PC cannot be accepted, and nobody but a namesake is chosen for a new one', async () => {
  const { home, pc } = await company();
  const ann = pc();
  await join(home, ann, { name: 'Ann' });
  const page = await openPage(home, { route: '/settings/devices' });
  const request = { id: 'rr_0123456789abcdef', code: '1234', deviceId: ann.id, fingerprint: 'a'.repeat(64) };
  const shown = { kind: 'company', deviceKind: 'pc', name: 'Laptop', proposedName: 'Eve' };
  const requests = [{ ...request, ...shown, expiresAt: Date.now() + 60_000 }];
  await (await ann.dial()).call('remote.requests', { at: Date.now(), requests });
  await page.getByText('Eve’s PC asks at Ann’s PC').waitFor();
  await page.getByText('Enter the code again while this PC can be reached.').waitFor();
  expect(await page.getByRole('button', { name: 'Accept…' }).count()).toBe(0);
  expect(await seriousProblems(page)).toEqual([]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/stray.png` });

  await ask(home, pc());
  await page.getByRole('button', { name: 'Accept…' }).click();
  await page.getByText('An existing person').click();
  const accept = page.getByRole('button', { name: 'Accept', exact: true });
  expect(await accept.isDisabled()).toBe(true);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/whose.png` });
  await page.getByRole('combobox', { name: 'Person' }).click();
  await page.getByRole('option', { name: 'Ann' }).click();
  await expect.poll(() => accept.isDisabled()).toBe(false);
});

test('a member says which device is theirs that a CEO added for them, and a CEO removes the other one', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const user = (await home.call('devices.list')).find(({ userName }) => userName === 'Ann')?.user ?? 0;
  const { pc, phone } = await company(home);
  const [laptop, strange] = [pc(), phone()];
  for (const device of [laptop, strange]) await join(home, device, user);

  const page = await openPage(anns, { route: '/settings/devices', profile: await newProfile(phoneScreen) });
  const questions = page.getByText('If it is yours, say so here');
  await expect.poll(() => questions.count()).toBe(2);
  expect([...(await seriousProblems(page)), ...(await smallTouchTargets(page))]).toEqual([]);
  const asked = questions.filter({ hasText: 'on that PC' });
  await page.getByRole('button', { name: "It's mine" }).first().tap();
  await page.getByText(/^Say the same on Scripted/).waitFor();
  await expect.poll(() => asked.count()).toBe(0);
  await home.call('devices.revoke', { id: strange.id, also: [] });
  await expect.poll(() => questions.count()).toBe(0);
});

test('a browser has a green dot while it is open, on each PC of the person', async () => {
  const pcs = await ownPcs();
  const [home] = pcs;
  const open = await openPage(home, { route: '/settings/devices' });
  await open.getByText(/^This browser · /).waitFor();
  const { id = '' } = (await home.call('devices.list')).find(({ kind }) => kind === 'browser') ?? {};
  const pages = await Promise.all(pcs.map((pc) => openPage(pc, { route: '/settings/devices' })));
  await home.call('devices.rename', { id, name: 'Sofa' });
  const dots = () =>
    Promise.all(
      pages.map((page) =>
        page.locator('.device-name', { hasText: 'Sofa' }).locator('.device-dot').getAttribute('data-status'),
      ),
    );
  await expect.poll(dots).toEqual(['online', 'online']);
  await open.close();
  await expect.poll(dots).toEqual(['offline', 'offline']);
});

/** Nobody answers to it. */
const publicKey = 'A'.repeat(43);

/** The same company, started again with devices that joined it earlier. */
async function withDevices(runtime: RuntimeProcess, devices: Partial<Device>[]): Promise<RuntimeProcess> {
  await runtime.stop('SIGKILL');
  runtime.withData((db) => {
    const store = new DeviceStore(db);
    for (const [index, device] of devices.entries()) {
      const id = `dev_old${index}aaaaaaaa`;
      const known = { id, name: id, kind: 'pc' as const, role: 'home' as const, fingerprint: id, addresses: [] };
      store.upsert({ ...known, caps: {}, status: 'offline', self: false, ...device });
    }
  });
  return launchRuntime({ data: runtime.data, peer: 'lan' });
}

test.each([desktopWindow, phoneScreen])(
  'a browser shows thirty devices, with a link and without: %j',
  async (screen) => {
    const former = await launchSetUpRuntime();
    await former.call('settings.update', { devices: { peerPort: 0 }, onboarding: { completed: true } });
    const phones = Array.from({ length: 28 }, (_, n) => ({
      name: `Phone ${n}`,
      kind: 'phone' as const,
      lastSeenAt: 1,
    }));
    const runtime = await withDevices(former, [
      {
        name: 'Workshop PC with a name that goes on and on and on and on',
        caps: { version: '0.0.1', wakeKey: 'k' },
        publicKey,
      },
      ...phones,
    ]);
    const profile = await newProfile(screen);
    const link = await FaultyLink.into(profile);
    link.answer = ({ method }) => (method === 'remote.relay' ? { status: 'error', error: 'No such host' } : undefined);
    const page = await openPage(runtime, { route: '/settings/devices', profile });
    const expectUsable = async () =>
      expect([
        ...(await seriousProblems(page)),
        ...('hasTouch' in screen ? await smallTouchTargets(page) : []),
      ]).toEqual([]);

    await page.getByText(/^This PC/).waitFor();
    await page.getByText('only this network for now (no such host)').waitFor();
    await page.getByRole('button', { name: /^Wake Workshop/ }).click();
    await page.getByText(/^Could not wake Workshop/).waitFor();
    await expectUsable();

    const address = page.getByRole('textbox', { name: 'Meeting server' });
    await address.fill('ws://203.0.113.5');
    await address.press('Enter');
    await page.getByText('A meeting server address looks like wss://host').waitFor();
    await expect.poll(() => address.inputValue()).toBe('');
    await address.fill(' wss://Meet.test:443/ ');
    await address.press('Enter');
    await expect.poll(async () => (await runtime.call('settings.get')).devices.relay).toBe('wss://meet.test');
    await page.getByText('Not connected: No such host').waitFor();

    await runtime.call('settings.update', { devices: { peer: 'off' } });
    await page.getByText(/^Off: nothing new joins at/).waitFor();
    await expectUsable();
    await page.getByRole('button', { name: 'Allow in this network' }).click();
    await expect.poll(() => page.getByRole('switch', { name: 'Accept join requests' }).isEnabled()).toBe(true);

    await page.getByRole('button', { name: 'Remove devices not seen for 30 days' }).click();
    await page.getByText(/and 22 more\. They leave the company/).waitFor();
    await page.getByRole('button', { name: 'Cancel' }).click();

    await link.cut();
    await page.reload();
    await page
      .getByText(/^PC · .*Not reachable/)
      .first()
      .waitFor();
    expect(await page.getByText(/^This PC|^PC · .*Online/).count()).toBe(0);
    expect(await page.getByRole('button', { name: /^Wake/ }).count()).toBe(0);
    await expectUsable();
  },
);

test('whoever removes a device or a person sees what they had let in, and takes it out with them', async () => {
  const former = await launchSetUpRuntime();
  const { id: personId } = await former.call('people.save', { name: 'Ann' });
  const names = ['Lost laptop', 'Unknown PC', 'Kitchen PC', 'Anns PC', 'Anns other PC'];
  const keys = names.map((_, at) => `${at}`.padEnd(43, 'A'));
  const runtime = await withDevices(
    former,
    names.map((name, at) => ({ name, publicKey: keys[at], ...(name.startsWith('Anns PC') && { personId }) })),
  );
  const numbers = new Map((await runtime.call('devices.list')).map(({ name, n }) => [name, n]));
  const letIn = { 'Unknown PC': 'Lost laptop', 'Kitchen PC': 'Lost laptop', 'Anns other PC': 'Anns PC' };
  runtime.withData((db) => {
    for (const [name, by] of Object.entries(letIn))
      db.run('UPDATE devices SET added_by = ? WHERE name = ?', [numbers.get(by) ?? null, name]);
    db.run("UPDATE people SET status = 'active', joined_at = 1 WHERE id = ?", [personId]);
  });
  const page = await openPage(runtime, { route: '/settings/devices' });
  const shown = async () =>
    (await runtime.call('devices.list')).map(({ name }) => name).filter((name) => names.includes(name));

  await page.getByRole('button', { name: 'More for Lost laptop' }).click();
  await page.getByRole('menuitem', { name: 'Remove' }).click();
  expect(await page.getByRole('checkbox').count()).toBe(3);
  await page.getByRole('checkbox', { name: 'Unknown PC' }).check();
  expect(await seriousProblems(page)).toEqual([]);
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect.poll(shown).toEqual(['Anns PC', 'Anns other PC', 'Kitchen PC']);

  await page.evaluate((id) => void (location.hash = `#/team/person/${id}`), personId);
  await page.locator('.title-menu button').click();
  await page.getByRole('menuitem', { name: 'Remove access' }).click();
  await page.getByRole('checkbox', { name: 'Anns other PC' }).check();
  // Else their PC could go on answering for the company.
  const companyId = async () => (await runtime.call('remote.state')).self.companyId;
  const earlierId = await companyId();
  await page.getByRole('checkbox', { name: 'Make a new Company ID' }).check();
  await page.getByRole('button', { name: 'Remove access' }).click();
  await expect.poll(shown).toEqual(['Kitchen PC']);
  await expect.poll(companyId).not.toBe(earlierId);
});

test('the phone’s app wakes a PC when no other PC can, and forgets the company', async () => {
  const former = await launchSetUpRuntime();
  await former.call('settings.update', { devices: { peerPort: 0 } });
  const runtime = await withDevices(former, [
    { name: 'Studio PC', caps: { wakeKey: 'its-key' }, publicKey },
    { id: 'dev_pixel', name: 'Pixel', kind: 'phone' },
  ]);
  const token = runtime.withData((db) => new DeviceTokens(db, systemClock).issueDevice('dev_pixel'));
  const phone = await PhoneApp.open({ url: runtime.url, token }, '/settings/devices');
  const { page } = phone;
  const wake = page.getByRole('button', { name: 'Wake Studio PC' });
  await page.getByText('Studio PC').first().waitFor();
  // This PC has no meeting server, through which it would wake the other.
  expect(await wake.count()).toBe(0);
  await phone.tell({ t: 'status', connected: true, wake: true });
  await finger.press(wake);
  await expect.poll(() => phone.posted('wake')).toHaveLength(1);
  const [{ id } = {}] = await phone.posted('wake');
  expect(await phone.posted('wake')).toEqual([{ t: 'wake', id, key: 'its-key', name: 'Studio PC' }]);
  await phone.tell({ t: 'woken', id, error: 'No answer from its helper.' });
  await page.getByText('Could not wake Studio PC · No answer from its helper.').waitFor();

  await phone.link(false);
  await finger.press(wake);
  await expect.poll(() => phone.posted('wake')).toHaveLength(2);
  await phone.tell({ t: 'woken', id });
  await page.getByText(/^Waking Studio PC/).waitFor();

  await page.getByText(/^The Tamsel app shows new messages itself/).waitFor();
  expect([...(await seriousProblems(page)), ...(await smallTouchTargets(page))]).toEqual([]);
  await page.getByRole('button', { name: 'Forget' }).tap();
  await expect.poll(() => phone.posted('forget')).toHaveLength(1);
});

test('a colleague’s browser finds only itself', async () => {
  const runtime = await launchSetUpRuntime();
  const { id } = await runtime.call('people.save', { name: 'Max' });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, id) }, '/settings/devices'));
  await page.getByRole('button', { name: 'Turn on' }).waitFor();
  expect(await page.getByRole('main').getByRole('heading', { level: 2 }).allTextContents()).toEqual(['This browser']);
  // Whoever closes the browser's question has blocked nothing.
  await page.evaluate(() => void (Notification.requestPermission = async () => 'default'));
  await page.getByRole('button', { name: 'Turn on' }).click();
  await page.getByText('Turn them on in Settings › Devices, and allow them when the browser asks.').waitFor();
  expect(link.refusedByRuntime).toEqual([]);
});

test('the line that the person copies starts a meeting server, at which their PC finds its place', async () => {
  const runtime = await launchSetUpRuntime();
  const page = await openPage(runtime, { route: '/settings/devices' });
  await page.getByRole('button', { name: 'Set up' }).click();
  const dialog = page.getByRole('dialog', { name: 'Your own meeting server' });
  const line = (await dialog.locator('.copy-box code').textContent()) ?? '';
  const server = spawn('sh', ['-c', `exec env ${line.replace('8787', '0')}`], {
    env: {},
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void server.kill());
  const [said] = await once(server.stdout, 'data');
  const [, port] = /port (\d+)/.exec(String(said)) ?? [];
  await runtime.call('settings.update', { devices: { relay: `ws://127.0.0.1:${port}` } });
  await expect.poll(async () => (await runtime.call('remote.relay')).status).toBe('connected');
});

test('a new PC joins through the meeting server from its first screen', async () => {
  const server = await PlayedMeetingServer.start();
  onTestFinished(() => server.close());
  const [home, fresh] = await Promise.all([launchSetUpRuntime({ peer: 'lan' }), launchRuntime({ peer: 'lan' })]);
  await home.call('settings.update', { devices: { peerPort: 0 }, onboarding: { completed: true } });
  await fresh.call('settings.update', { devices: { peerPort: 0, relay: server.url } });
  const at = await openPage(home, { route: '/settings/devices' });
  const address = at.getByRole('textbox', { name: 'Meeting server' });
  await address.fill(server.url);
  await address.press('Enter');
  await at.getByText('Colleagues enter it on their devices to join the company · meeting server connected').waitFor();

  const window = await (await newProfile()).newPage();
  await window.addInitScript(desktopProcess, fresh.token);
  await window.goto(`${fresh.url}/#/tasks`);
  await window.getByRole('button', { name: /^Connect to an existing company/ }).click();
  const { companyId = '' } = (await home.call('remote.state')).self;
  await window.getByLabel('Company ID or My ID').fill(companyId);
  await window.getByRole('button', { name: 'Join' }).click();
  await window.getByRole('img', { name: /^Code/ }).waitFor();
  expect(await seriousProblems(window)).toEqual([]);
  await window.reload();

  await at.getByRole('button', { name: 'Accept…' }).click();
  await at.getByRole('textbox', { name: 'Name', exact: true }).fill('Mia');
  await at.getByRole('button', { name: 'Accept', exact: true }).click();
  await window.getByText('this device joins the company as a device of Mia').waitFor();
  await window.getByRole('button', { name: 'Yes' }).click();
  await window.getByText('Connect to an existing company').waitFor({ state: 'detached' });
  await at.getByText(/^PC · Mia · Online/).waitFor();
});
