import { expect, test } from 'vitest';
import { newProfile, openPage } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';

test('sample calls fill the call screens, and never reach the runtime', async () => {
  const runtime = await launchSetUpRuntime();
  const [chat] = await runtime.call('chats.list');
  const open = async (samples: object) => {
    const profile = await newProfile();
    const json = JSON.stringify({ chat: chat?.id, recent: true, ...samples });
    await (await openPage(runtime, { profile })).evaluate(
      (demo) => localStorage.setItem('tamsel.demoCalls', demo),
      json,
    );
    return openPage(runtime, { route: '/calls', profile });
  };
  const page = await open({ state: 'stopped' });
  const view = page.getByRole('region', { name: /^Call in / });
  await view.getByRole('alert').getByText("Ava's work is on hold").waitFor();
  await page.getByText('Missed call').waitFor();
  await page.getByText('The offer for the venue ends today').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/demo-stopped.png` });
  await view.getByRole('button', { name: 'Continue' }).click();
  await view.getByRole('alert').waitFor({ state: 'detached' });

  const rung = await open({ ring: { agentName: 'Ava', why: 'The build is red' } });
  await rung.getByRole('button', { name: 'Accept' }).first().click();
  const asked = () => rung.evaluate(() => document.documentElement.dataset.demoAnswer);
  await expect.poll(asked).toContain('demo-ring');
  expect((await runtime.call('calls.recent')).calls).toEqual([]);
});
