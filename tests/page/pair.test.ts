import { expect, test } from 'vitest';
import { phoneOverHttp } from '../../common/devices/phone-over-http.ts';
import { company } from '../devices/danas-company.ts';
import { ScriptedDevice } from '../devices/scripted-device.ts';
import { launchRuntime } from '../support/runtime.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { newProfile, openPage, ownKey, phoneScreen } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';

test('a phone’s browser joins by the company’s QR code, and its person is signed in until it is removed', async () => {
  const home = await launchRuntime({ peer: 'lan' });
  await home.call('settings.update', {
    profile: { name: 'Dana', company: 'Acme' },
    onboarding: { completed: true, step: 'done' },
  });
  const state = () => home.call('remote.state');
  await expect.poll(async () => (await state()).self.findable && (await state()).self.myId).toBeTruthy();
  const { companyId, myId } = (await state()).self;

  for (const [code, who] of [
    [myId, 'Dana'],
    [companyId, 'Ann'],
  ]) {
    const phone = await (await newProfile(phoneScreen)).newPage();
    await phone.goto(`${home.url}/pair/#${code}`);
    const digits = phone.getByRole('img', { name: /^Code \d/ });
    await digits.waitFor();
    expect(await seriousProblems(phone)).toEqual([]);
    expect(await smallTouchTargets(phone)).toEqual([]);
    await phone.getByRole('button', { name: 'Cancel' }).click();
    await phone.getByText('This browser has not joined').waitFor();
    await phone.getByRole('button', { name: 'Ask again' }).click();
    await digits.waitFor();
    const [request] = (await state()).incoming;
    expect(request).toMatchObject({ deviceKind: 'browser', code: await digits.textContent() });
    if (who === 'Ann') {
      await phone.getByLabel('Your name').fill('Ann');
      await phone.getByLabel('Your name').press('Tab');
      await expect.poll(async () => (await state()).incoming[0]?.proposedName).toBe('Ann');
    }
    await home.call('remote.decide', { id: request?.id, accept: true });
    await phone.waitForURL((url) => !url.pathname.startsWith('/pair'));
    await ownKey(phone);
    await phone.locator('.app-frame, main').first().waitFor();
    // Once it is removed, only the page itself still knows whose it was.
    if (who === 'Ann') await phone.waitForFunction(() => localStorage.getItem('ot.person'));
    const device = (await home.call('devices.list')).find(
      ({ userName, kind }) => kind === 'browser' && userName === who,
    );
    await home.call('devices.revoke', { id: device?.id });
    await phone
      .getByText(who === 'Dana' ? 'This phone was removed.' : /^Your access to this organisation was/)
      .waitFor();
  }
});

test('a new company opens itself to the person’s phone before it shows a QR code', async () => {
  const home = await launchSetUpRuntime({ peer: 'lan', env: { OSTREL_TEST_LAN: '1' } });
  const page = await openPage(home, { route: '/settings/devices' });
  await page.getByRole('button', { name: 'QR of My ID' }).click();
  const open = page.getByRole('button', { name: 'Open to my network' });
  await open.waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await open.click();
  await page.getByRole('img', { name: 'QR code of the My ID' }).waitFor();
  await page.getByText((await home.call('remote.qr')).myId?.url ?? '').waitFor();
  await page.getByText(/browsers in your network connect without encryption/).waitFor();
  await page.getByText(phoneOverHttp).waitFor();
  await page.getByText('Get an HTTPS address').click();
  await page.getByText(`tailscale serve --bg ${home.port}`).waitFor();
  expect(await seriousProblems(page)).toEqual([]);

  const phone = await (await newProfile(phoneScreen)).newPage();
  await phone.goto((await home.call('remote.qr')).myId?.url ?? '');
  const digits = await phone.getByRole('img', { name: /^Code \d/ }).textContent();
  expect(await page.getByRole('img', { name: /^Code \d/ }).textContent()).toBe(digits);
  // Elsewhere it waits as well, until it is answered.
  await page.evaluate(() => void (location.hash = '#/chats'));
  await page.getByText(/ asks to join$/).waitFor();
  await page.getByRole('img', { name: '1 in Tasks' }).waitFor();
  await page.evaluate(() => void (location.hash = '#/tasks'));
  const asked = page.getByRole('region', { name: 'Needs you' });
  expect(await asked.getByRole('img', { name: /^Code \d/ }).textContent()).toBe(digits);
  await asked.getByRole('button', { name: 'Accept…' }).click();
  const accept = page.getByRole('button', { name: 'Accept', exact: true });
  expect(await accept.isDisabled()).toBe(true);
  await page.getByLabel('Device name').fill('Dana’s phone');
  await accept.click();
  await phone.getByPlaceholder('What should be done?').waitFor();
  expect(await page.getByText(/ asks to join · code /).count()).toBe(0);
  await phone.evaluate(() => void (location.hash = '#/settings/devices'));
  await phone.getByText(/^Not encrypted/).waitFor();
});

test('while a crowd asks, the phone that the person adds stands first, and one press declines the rest', async () => {
  const { home, url } = await company(await launchSetUpRuntime({ peer: 'lan' }));
  const { companyId = '' } = (await home.call('remote.state')).self;
  const page = await openPage(home, { route: '/settings/devices' });
  const crowd = async (press: number) => {
    for (let n = 1; n < 22; n++)
      await new ScriptedDevice(url, undefined, 'pc', `127.0.${press}.${n}`).ask(companyId).catch(() => {});
  };
  await crowd(1);
  await page.getByRole('button', { name: 'Add a device' }).click();
  await page.getByText('A place is kept for your new device').waitFor();
  await crowd(2);

  const phone = await (await newProfile(phoneScreen)).newPage();
  await phone.goto(`${home.url}${(await home.call('remote.qr')).myId?.url}`);
  const digits = phone.getByRole('img', { name: /^Code \d/ });
  await digits.waitFor();
  const shown = page.getByRole('img', { name: /^Code \d/ });
  await expect.poll(() => shown.first().textContent()).toBe(await digits.textContent());
  expect(await shown.count()).toBe(41);
  expect(await seriousProblems(page)).toEqual([]);
  await page.getByRole('button', { name: 'Decline all' }).click();
  await expect.poll(() => shown.count()).toBe(1);
});

test('a phone that pairs anew is offered the name that it was given, and takes the place of that one alone', async () => {
  const { home, phone } = await company(await launchSetUpRuntime({ peer: 'lan' }));
  const { myId = '' } = (await home.call('remote.state')).self;
  let work = '';
  for (const name of ['Kitchen', 'Work']) {
    const device = phone();
    work = device.id;
    const asked = await device.ask(myId);
    await home.call('remote.decide', { id: (await home.call('remote.state')).incoming[0]?.id, accept: true, name });
    await device.collect(asked);
  }
  home.withData((db) => db.run("UPDATE devices SET last_seen_at = 1 WHERE kind = 'phone'"));
  const page = await openPage(home, { route: '/settings/devices' });
  const anew = phone();
  const asked = await anew.ask(myId);
  await page.getByRole('button', { name: 'Accept…' }).click();
  const kitchen = page.getByRole('checkbox', { name: /^Replace the old Kitchen/ });
  await kitchen.check();
  const rename = async (name: string) => {
    await home.call('devices.rename', { id: work, name });
    await phone().ask(myId);
  };
  // Not the one that was ticked: a phone that got its name since.
  await rename('Kitchen');
  const both = page.getByRole('checkbox', { name: /^Replace the 2 old Kitchen/ });
  await both.waitFor();
  expect(await both.isChecked()).toBe(false);
  await rename('Work');
  await kitchen.waitFor();
  expect(await page.getByLabel('Device name').inputValue()).toBe('Kitchen');
  await page.getByRole('button', { name: 'Accept', exact: true }).click();
  await anew.collect(asked);
  const phones = (await home.call('devices.list')).filter(({ kind }) => kind === 'phone');
  expect(phones.map(({ id, name }) => [name, id === anew.id]).sort()).toEqual([
    ['Kitchen', true],
    ['Work', false],
  ]);
});
