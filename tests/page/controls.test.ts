import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, phoneScreen, pressKeys, screens } from './browser.ts';
import { openGallery } from './gallery.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last();
const expectSaid = (page: Page, text: string) => expect.poll(() => page.locator('output').textContent()).toBe(text);

test.each(screens)('the controls can be read and hit: $name', async ({ screen }) => {
  const page = await openGallery(screen);
  await button(page, 'Export').click();
  expect(await seriousProblems(page)).toEqual([]);
  await button(page, 'Edit').click();
  await button(page, 'More').click();
  expect(await seriousProblems(page)).toEqual([]);
  if (screen.hasTouch) expect(await smallTouchTargets(page)).toEqual([]);
});

test.each(['light', 'dark'] as const)(
  'high contrast (%s) shows icons, and whether a switch is on',
  async (colorScheme) => {
    const page = await openGallery({ forcedColors: 'active', colorScheme });
    const icon = page.locator('button > .icon').first();
    const drawn = await icon.screenshot();
    await icon.evaluate((element) => element.style.setProperty('mask-size', '0'));
    expect((await icon.screenshot()).equals(drawn)).toBe(false);

    const control = page.getByRole('switch', { disabled: false }).first();
    const before = await control.screenshot();
    await control.click();
    await page.mouse.move(0, 0);
    await control.blur();
    await expect.poll(async () => (await control.screenshot()).equals(before)).toBe(false);
  },
);

test('text at twice its size still fits into its control, and the smallest grows along', async () => {
  const page = await openGallery();
  await page.addStyleTag({ content: ':root { --ui-base: 26px; --text-base: 28px; }' });
  const controls = page.locator('main :is(button, .input, .tag, .badge, .stepper)');
  const cut = await controls.evaluateAll((all) =>
    all.flatMap((control) => (control.scrollHeight > control.clientHeight + 1 ? control.textContent : [])),
  );
  expect(cut).toEqual([]);
  const sizes = await page
    .locator('main :not(.avatar):visible')
    .evaluateAll((all) => all.map((element) => Number.parseFloat(getComputedStyle(element).fontSize)));
  expect(Math.min(...sizes)).toBeGreaterThan(20);
});

test('by keyboard: Escape closes one layer at a time, and the focus goes back to what opened it', async () => {
  const page = await openGallery();
  await pressKeys(page, 'Tab', 'Enter');
  expect(await focusedName(page)).toBe('Email');
  await button(page, 'Plan').focus();
  await pressKeys(page, 'Enter', 'Tab', 'b', 'l', 'Enter');
  await expectSaid(page, 'Blueberry');

  await pressKeys(page, 'ArrowDown');
  for (const [layers, focus] of [
    [2, 'Fruit of the plan'],
    [1, 'Plan'],
    [0, 'Edit'],
  ]) {
    await pressKeys(page, 'Escape');
    expect([await page.locator('.popover, dialog[open]').count(), await focusedName(page)]).toEqual([layers, focus]);
  }
});

test('by keyboard: a menu skips what is disabled, and its question gives the trimmed text', async () => {
  const page = await openGallery();
  await button(page, 'More').focus();
  await pressKeys(page, 'Enter', 'ArrowUp');
  expect(await focusedName(page)).toBe('Remove');
  await pressKeys(page, 'ArrowDown', 'Enter', ' ', 'Enter', 'a', 'Enter');
  await expectSaid(page, 'a');
  expect(await focusedName(page)).toBe('More');

  await page.getByRole('radio', { name: 'Apple' }).focus();
  await pressKeys(page, 'ArrowLeft');
  await expectSaid(page, 'a Cherry');
});

test('every question gets an answer: the careful one by Enter a no, one that is replaced too', async () => {
  const page = await openGallery();
  await button(page, 'Erase').click();
  await pressKeys(page, 'Enter');
  await button(page, 'Ask twice').click();
  await pressKeys(page, 'Enter');
  await button(page, 'Use').click();
  await pressKeys(page, 'Shift+Tab', 'Shift+Tab', 'ArrowDown', 'Enter');
  await button(page, 'Use').click();
  await page.mouse.click(5, 5);
  await expectSaid(page, 'false false true this undefined');
});

test('a failure can be read and dismissed above a dialog', async () => {
  const page = await openGallery();
  await button(page, 'Export').click();
  await button(page, 'Edit').click();
  await button(page, 'Dismiss').click();
  await page.getByText('The disk is full').waitFor({ state: 'detached' });
  expect(await page.getByRole('dialog').count()).toBe(1);
});

test('a long press opens the menu and not the row, and the tap that closes it does nothing else', async () => {
  const page = await openGallery(phoneScreen);
  const { x, y } = (await page.getByText('Vera').boundingBox())!;
  const finger = await page.context().newCDPSession(page);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y }] });
  await page.getByRole('menu').waitFor();
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await button(page, 'Erase').tap();
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await page.getByText('Vera').tap();
  await expectSaid(page, 'opened');
});
