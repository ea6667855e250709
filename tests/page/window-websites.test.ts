import { expect, test } from 'vitest';
import { newProfile } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { playWindowBrowser } from './window-browser.ts';

test('shots', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await playWindowBrowser(page);
  await page.goto(`${runtime.url}/#/chat/${chatId}`);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  let n = 0;
  const shot = async (name: string) =>
    page.screenshot({ path: `/tmp/pane-shots/${String(n++).padStart(2, '0')}-${name}.png` });
  await button('Browser').click();
  await page.getByLabel('Website address').waitFor();
  await page.evaluate(() => {
    websites.history = [
      { url: 'https://greentable.example/menus', title: 'Green Table – Menus', at: Date.now() - 1e6, visits: 4 },
      { url: 'https://oldfoundry.example/', title: 'Old Foundry', at: Date.now() - 3e8, visits: 2 },
    ];
  });
  await shot('new');
  await page.getByLabel('Website address').fill('green');
  await page.getByRole('option').first().waitFor();
  await shot('suggest');
  await page.keyboard.press('Enter');
  await page.locator('.played-website').waitFor();
  await page.waitForTimeout(300);
  await shot('site');
  await button('Browser menu').click();
  await page.waitForTimeout(500);
  await shot('menu');
  await page.getByRole('menuitem', { name: /Find in page/ }).click();
  await page.waitForTimeout(500);
  await shot('find');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+h');
  await page.waitForTimeout(500);
  await shot('history');
  await page.keyboard.press('Escape');
  await page.waitForTimeout(300);
  await button('Browser menu').click();
  await page.getByRole('menuitem', { name: /Mark a region/ }).click();
  await page.waitForTimeout(700);
  await shot('region');
  await page.keyboard.press('Escape');
  await button('Browser menu').click();
  await page.getByRole('menuitem', { name: /Share in chat/ }).click();
  await page.getByRole('menuitem', { name: /Add page to message/ }).click();
  await page.waitForTimeout(1000);
  await shot('sent');
  console.log(JSON.stringify(await page.evaluate(() => websites.commands), null, 0));
});
