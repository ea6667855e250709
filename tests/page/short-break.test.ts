import { expect, test } from 'vitest';
import { openFirstChat } from './chat-page.ts';

test('what a short break has kept from the page comes by itself', async () => {
  const { page, link, chat } = await openFirstChat({ paused: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const away = (method: string) => ({ code: 'unavailable' as const, message: `${method} went away.` });
  await page.evaluate(() => Object.assign(globalThis, { isSamePage: true }));

  await chat.field.fill('Water the plants');
  await button('Send').click({ button: 'right' });
  await page.getByRole('menuitemcheckbox', { name: 'Schedule…' }).click();
  link.refuse = ({ method }) => (method === 'schedules.preview' ? away(method) : undefined);
  await page.getByRole('radio', { name: 'Repeat' }).click();
  await page.getByText('schedules.preview went away.').waitFor();
  expect(await button('Schedule').isDisabled()).toBe(true);
  await link.cut();
  link.refuse = () => undefined;
  link.mend();
  await expect.poll(() => button('Schedule').isEnabled()).toBe(true);

  await link.cut();
  await page.route('**/chunks/**', (request) => request.abort());
  await page.evaluate(() => void (location.hash = '#/tasks'));
  await page.getByText("Couldn't display this part.").waitFor();
  await page.unroute('**/chunks/**');
  link.mend();
  await page.getByRole('heading', { name: 'Tasks' }).first().waitFor();
  await page.getByText("Couldn't display this part.").waitFor({ state: 'detached' });
  expect(await page.evaluate('isSamePage')).toBe(true);
});
