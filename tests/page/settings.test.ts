import { writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { BrowserContextOptions } from 'playwright-core';
import { expect, test } from 'vitest';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { desktopWindow, newProfile, openPage, phoneScreen, screens } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';
import { FaultyLink } from './faulty-link.ts';
import { finger, keys, mouse } from './hands.ts';
import { button } from './models-page.ts';

async function openSettings(route: string, screen: BrowserContextOptions = desktopWindow) {
  const runtime = await launchSetUpRuntime();
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route, profile });
  const pages = page.getByRole('navigation', { name: 'Settings' }).getByRole('button');
  const stored = () => runtime.call('settings.get');
  return { runtime, link, page, pages, stored, field: (name: string) => page.getByLabel(name, { exact: true }).last() };
}

test.each(screens)('every settings page is found, and can be read and hit: $name', async ({ screen }) => {
  const { page, pages } = await openSettings('/settings', screen);
  await pages.first().waitFor();
  const titles = await pages.allTextContents();
  await button(page, 'Search settings').click();
  // Only the app's own window has the theme.
  await page.getByRole('searchbox', { name: 'Search settings' }).fill('dark');
  await expect.poll(() => pages.count()).toBe(0);
  const content = page.locator('main [data-section]');
  let shown: string | null = null;
  for (const title of titles) {
    await page.getByRole('searchbox', { name: 'Search settings' }).fill(title);
    await pages.filter({ hasText: title }).first().click();
    await expect.poll(() => content.getAttribute('data-section')).not.toBe(shown);
    shown = await content.getAttribute('data-section');
    await content.locator('> *').first().waitFor();
    const problems = [...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])];
    expect(problems, title).toEqual([]);
    if (screen.hasTouch) await button(page, 'All settings').click();
  }
});

test.each([mouse, finger, keys])(
  'by $by, a refused value flips back with its reason, and an allowed one stays',
  async (hand) => {
    const { link, page, stored, field } = await openSettings('/settings/general', hand.screen);
    const sound = page.getByRole('switch', { name: 'Sound' });
    const type = async (name: string, text: string) => {
      await hand.enter(field(name));
      await page.keyboard.press('Control+a');
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    };
    link.refuse = ({ method }) =>
      method === 'settings.update' ? { code: 'forbidden', message: 'Not from here.' } : undefined;
    await hand.press(sound);
    await page.getByText('Could not save · Not from here.').waitFor();
    await type('Your name', 'Ann');
    await expect.poll(async () => [await sound.isChecked(), await field('Your name').inputValue()]).toEqual([true, '']);

    link.refuse = () => undefined;
    await hand.press(sound);
    await type('Your name', ' Ann ');
    const chooser = page.waitForEvent('filechooser');
    await hand.press(button(page, 'Change'));
    await (await chooser).setFiles({ name: 'me.png', mimeType: 'image/png', buffer: sample('picture.png') });
    await expect.poll(stored).toMatchObject({
      profile: { name: 'Ann', avatarFileId: expect.any(String) },
      notifications: { sound: false },
    });
    await type('Text size', '30');
    expect(await field('Text size').inputValue()).toBe('24');
  },
);

test('the person says what else may notify them, and in which hours it keeps still', async () => {
  const { page, stored, field } = await openSettings('/settings/general', phoneScreen);
  expect(await page.getByRole('switch', { name: 'Replies' }).isChecked()).toBe(true);
  await page.getByRole('switch', { name: 'Finished work' }).click();
  const quiet = page.getByRole('switch', { name: 'Quiet hours' });
  await quiet.click();
  await field('Quiet from').fill('21');
  await field('Quiet from').press('Enter');
  await expect.poll(stored).toMatchObject({
    notifications: { pushFor: expect.arrayContaining(['reply', 'done']), quietHours: { from: '21:00', to: '07:00' } },
  });
  await field('Quiet until').fill('late');
  await field('Quiet until').press('Enter');
  await page.getByText('Use a time like 08:00.').waitFor();
  await quiet.click();
  await expect.poll(async () => (await stored()).notifications.quietHours).toBeUndefined();
});

test('the top bar opens the file that a page is kept in, or the nearest folder that is there', async () => {
  const { runtime, page } = await openSettings('/settings/ai');
  const shown = page.getByRole('tab', { selected: true });
  await button(page, 'Open prompts').click();
  await expect.poll(() => shown.textContent()).toBe(basename(runtime.data));
  await page.evaluate(() => void (location.hash = '#/settings/general'));
  await button(page, 'Open settings.json').click();
  await expect.poll(() => shown.textContent()).toBe('settings.json');
});

test("the company's texts are changed and taken back, and its language chooses the standard one", async () => {
  const { runtime, page, stored, field } = await openSettings('/settings/ai');
  const texts = async () => (await runtime.call('texts.company')).map(({ level }) => level);
  await field('How we work here – your own lines').fill('Check the figures twice.');
  await button(page, 'Save for the whole team').first().click();
  await button(page, 'Remove our lines').waitFor();
  writeFileSync(join(runtime.data, 'prompts', 'company-how.md'), 'Written by hand.\n');
  await field('How we work here – your own lines').fill('Check them three times.');
  await button(page, 'Save for the whole team').first().click();
  await page.getByText('This text was changed while you were typing.').waitFor();
  await button(page, 'Save for the whole team').first().click();
  const lines = async () => (await runtime.call('texts.company')).find(({ id }) => id === 'company-how')?.text;
  await expect.poll(lines).toBe('Check them three times.');
  await button(page, 'Remove our lines').click();
  expect(await texts()).toContain('company');
  await button(page, 'Yes, go back').click();
  await page.getByText('None yet – every agent reads the Tamsel standard alone').waitFor();
  await button(page, 'Show text').click();
  expect(await seriousProblems(page)).toEqual([]);

  const before = await field('Language').inputValue();
  await page.getByRole('radio', { name: 'English inside the team' }).click();
  await expect.poll(() => field('Language').inputValue()).not.toBe(before);
  await field('Parts per agent at once').fill('250');
  await field('Parts per agent at once').blur();
  await expect.poll(async () => (await stored()).ai).toEqual({ language: 'english', partsAtOnce: 100 });
});

test('the desktop window has the theme and the broker', async () => {
  const runtime = await launchSetUpRuntime();
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(() => {
    let tell = (_: object) => {};
    Object.assign(globalThis.ostrel!, {
      bubbleState: async () => ({ wayland: true }),
      broker: {
        state: async () => ({ state: 'missing', why: 'failed', older: true }),
        setUp: async () => ({ state: 'waiting', older: true }),
        onState: (listener: typeof tell) => (tell = listener),
      },
      brokerIs: (state: string) => tell({ state }),
    });
  });
  await page.goto(`${runtime.url}/#/settings/general`);
  await page.getByText('Update failed. Lets agents in Trust AI mode').waitFor();
  await page.getByText("Floating bubble isn't available on Wayland yet").waitFor();
  await page.getByRole('radio', { name: 'Dark' }).click();
  await page.locator('html[data-theme=dark]').waitFor();
  expect(await seriousProblems(page)).toEqual([]);
  await button(page, 'Update').click();
  await page.getByText('Allow the Windows prompt.').waitFor();
  await page.evaluate("ostrel.brokerIs('installed')");
  await page.getByText('Broker update available').waitFor({ state: 'detached' });
});

test('what a settings page could not read does not look empty', async () => {
  const { link, page, pages, field } = await openSettings('/settings/general');
  await field('Your name').waitFor();
  link.refuse = () => ({ code: 'internal', message: 'The disk is broken.' });
  await pages.filter({ hasText: 'Security' }).click();
  await page.getByPlaceholder('This text could not be read.').first().waitFor();
  expect(await page.getByPlaceholder('Note for the team (optional)').count()).toBe(0);
  await pages.filter({ hasText: 'Skills' }).click();
  await page.locator('#settings-memory').getByText('The disk is broken.').waitFor();
});

test('a switch that has no effect on this PC says so', async () => {
  const { runtime, link, page, pages, field } = await openSettings('/settings/devices');
  await page.getByText('start it again – in the desktop app').waitFor();
  expect([await field('Wake while closed').isDisabled(), await field('Wake while closed').isChecked()]).toEqual([
    true,
    false,
  ]);
  const info = await runtime.call('system.info');
  link.answer = ({ method }) => (method === 'system.info' ? { ...info, awakeFailure: 'No bus.' } : undefined);
  await pages.filter({ hasText: 'General' }).click();
  await page.getByText('It cannot be kept awake now: No bus.').waitFor();
});
