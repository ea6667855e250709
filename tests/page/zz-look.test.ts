import { test } from 'vitest';
import { talkToModel } from '../support/talk-to-model.ts';
import { newProfile, openPage } from './browser.ts';

test('look', { timeout: 420_000 }, async () => {
  const { runtime, agentId, model } = await talkToModel();
  await runtime.call('settings.update', { onboarding: { step: 'done' } });
  const page = await openPage(runtime, { route: '/tasks', profile: await newProfile() });
  model.respond = () => ({ status: 400, message: 'No.' });
  const { id } = await runtime.call('tasks.create', { title: 'Sort receipts', to: agentId });
  await page.getByRole('button', { name: 'Retry' }).waitFor({ timeout: 390_000 });
  await page.screenshot({ path: '/tmp/fw-gaveup.png' });
  await page.goto(page.url().replace(/#.*/, `#/tasks/${id}`));
  await page.waitForTimeout(2500);
  await page.screenshot({ path: '/tmp/fw-gaveup-room.png' });
  await page.goto(page.url().replace(/#.*/, '#/tasks'));
  model.respond = () => 'Sorted.';
  await page.getByRole('button', { name: 'Retry' }).first().click();
  await page.waitForTimeout(3500);
  await page.screenshot({ path: '/tmp/fw-retried.png' });
});
