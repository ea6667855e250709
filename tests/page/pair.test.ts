import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { newProfile, phoneScreen } from './browser.ts';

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
    const [request] = (await state()).incoming;
    expect(request).toMatchObject({ deviceKind: 'browser', code: await digits.textContent() });
    if (who === 'Ann') {
      await phone.getByLabel('Your name').fill('Ann');
      await phone.getByLabel('Your name').press('Tab');
      await expect.poll(async () => (await state()).incoming[0]?.proposedName).toBe('Ann');
    }
    await home.call('remote.decide', { id: request?.id, accept: true });
    await phone.waitForURL((url) => !url.pathname.startsWith('/pair'));
    const token = await phone.evaluate(() => localStorage.getItem('ot.token'));
    const { kind } = await home.call('session.info', {}, token ?? '');
    expect(kind).toBe(who === 'Dana' ? 'device' : 'person');
    const device = (await home.call('devices.list')).find(
      ({ userName, kind }) => kind === 'browser' && userName === who,
    );
    await home.call('devices.revoke', { id: device?.id });
    await expect(home.call('session.info', {}, token ?? '')).rejects.toThrow();
  }
});
