import { expect, test } from 'vitest';
import { twoPcs } from '../devices/two-pcs.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { newProfile, openPage, phoneScreen } from './browser.ts';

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
  await at.getByRole('button', { name: 'Accept…' }).click();
  expect(await at.getByRole('textbox', { name: 'Name', exact: true }).inputValue()).toBe('Ann');
  for (const page of [at, there]) expect(await seriousProblems(page)).toEqual([]);
  expect(await smallTouchTargets(there)).toEqual([]);
  await at.getByRole('button', { name: 'Accept', exact: true }).click();

  await there.getByText('Joined Dana').waitFor();
  await at.getByText(/^PC · Ann · Online/).waitFor();
});
