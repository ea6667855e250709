import { expect, test } from 'vitest';
import { isoInZone } from '../../common/schedules/schedule-for-agents.ts';
import { hourMs } from '../../common/time/durations.ts';
import { launchRuntime } from '../support/runtime.ts';
import { desktopWindow, newProfile, openPage } from './browser.ts';

const [berlin, newYork] = ['Europe/Berlin', 'America/New_York'];

test('a company that was taken to another zone asks once, and its routines follow', async () => {
  const before = await launchRuntime({ env: { TZ: berlin } });
  await before.call('settings.update', { onboarding: { step: 'done' } });
  const [chat] = await before.call('chats.list');
  const at = Math.floor(Date.now() / hourMs) * hourMs + 30 * hourMs;
  const schedule = (spec: object) =>
    before.call('messages.schedule', { conversationId: chat!.id, body: 'Good morning', spec: { tz: berlin, ...spec } });
  await schedule({ times: ['09:00'] });
  await schedule({ at });
  await before.stop();

  const runtime = await launchRuntime({ data: before.data, env: { TZ: newYork } });
  const times = async () => {
    const list = await runtime.call('schedules.list', {});
    const ofKind = (once: boolean) => list.find(({ spec }) => (spec.times === undefined) === once)!;
    const daily = ofKind(false);
    return [isoInZone(daily.nextAt!, daily.spec.tz).slice(11, 16), daily.spec.tz, ofKind(true).nextAt];
  };
  expect(await times()).toEqual(['09:00', berlin, at]);
  const page = await openPage(runtime, { profile: await newProfile({ ...desktopWindow, timezoneId: newYork }) });
  const question = page.getByText('Use New York time, for routines too?');
  await question.waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/zone.png` });
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await question.waitFor({ state: 'detached' });
  await expect.poll(times).toEqual(['09:00', newYork, at]);
  expect((await runtime.call('settings.get')).profile.timezone).toBe(newYork);
});
