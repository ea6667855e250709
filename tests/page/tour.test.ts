import { expect, test } from 'vitest';
import { seriousProblems } from './accessibility.ts';
import { focusedName, pressKeys, screens } from './browser.ts';
import { openFeedbackPages } from './feedback-pages.ts';

test.each(screens)('the film plays, seeks and ends: $name', async ({ screen }) => {
  const { page } = await openFeedbackPages({ screen });
  await pressKeys(page, 'Control+k');
  await expect.poll(() => focusedName(page)).toBe('Search commands');
  await pressKeys(page, ...'watch', 'Enter');
  const phase = () => page.locator('.tour-player').getAttribute('data-phase');
  await expect.poll(() => focusedName(page)).toBe('Play');
  await pressKeys(page, 'Enter');
  await expect.poll(phase).toBe('playing');
  await pressKeys(page, 'k', 'Home', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'ArrowRight');
  expect([await phase(), await page.getByRole('slider').getAttribute('aria-valuenow')]).toEqual(['paused', '20']);
  expect(await seriousProblems(page)).toEqual([]);
  await pressKeys(page, 'End');
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.locator('.tour-player').waitFor({ state: 'detached' });
});
