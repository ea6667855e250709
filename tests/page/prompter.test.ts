import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { screens } from './browser.ts';
import { openViews } from './gallery.ts';

interface Shown {
  script: string;
  bullets?: string[];
  running: boolean;
  heard: string;
  wpm?: number;
}
declare const showPrompter: (props: Shown) => void;

const lines = 'Roof Floor Door Window Kitchen Stage Garden Cellar Attic Stairs Hallway Workshop Yard Gate Street'
  .split(' ')
  .map(
    (part) => `This year we mend the **${part}** of the old house, and then we thank everybody who helped us with it.`,
  );
const greeting = 'Good evening, neighbours and friends, and welcome to our small celebration.';
const script = [greeting, ...lines].join('\n\n');

async function openPrompter(screen?: (typeof screens)[number]['screen']) {
  const page = await openViews('voice/prompter/prompter.test-support.tsx', screen);
  const box = page.getByRole('region', { name: 'Script' });
  return {
    page,
    box,
    show: (props: Partial<Shown>) =>
      page.evaluate((given) => showPrompter(given), { script, running: true, heard: '', ...props }),
    place: () => box.evaluate(({ scrollTop }) => scrollTop),
    button: (name: string) => page.getByRole('button', { name, exact: true }),
  };
}

const frames = (page: Page, count: number) =>
  page.evaluate(async (wanted) => {
    for (let frame = 0; frame < wanted; frame++) await new Promise(requestAnimationFrame);
  }, count);

test('a script scrolls by itself until it is paused, and goes on from where the person moved it', async () => {
  const { page, box, show, place, button } = await openPrompter();
  await show({ running: false });
  await frames(page, 5);
  expect([await place(), await button('Pause').count()]).toEqual([0, 0]);
  await show({});
  await expect.poll(place).toBeGreaterThan(3);
  for (let level = 2; level < 5; level++) await button('Faster').click();
  expect(await button('Faster').isDisabled()).toBe(true);
  await box.click();
  await button('Resume').waitFor();
  const paused = await place();
  await frames(page, 10);
  expect(await place()).toBe(paused);
  await box.evaluate((element) => element.scrollTo(0, 400));
  await button('Resume').click();
  await expect.poll(place).toBeGreaterThan(405);

  await show({ script: 'Short', bullets: ['and sweet'] });
  await button('Pause').waitFor({ state: 'detached' });
  expect(await button('Faster').count()).toBe(0);
});

test('a script follows the words that are heard, and marks the last of them', async () => {
  const { page, show, place, button } = await openPrompter();
  const marked = () => page.evaluate(() => [...(CSS.highlights.get('prompter-heard') ?? [])].join());
  const heard = `${lines.slice(0, 8).join(' ').replaceAll('mend', 'meant')} This year we mend the attic`;
  await show({ heard, wpm: 150 });
  await expect.poll(marked).toBe('Attic');
  await expect.poll(place).toBeGreaterThan(100);
  expect(await button('Faster').isDisabled()).toBe(true);
  await show({ heard: `${heard} No, once more. ${greeting}`, wpm: 150 });
  await expect.poll(place).toBeLessThan(60);
  await show({ heard: '' });
  await expect.poll(marked).toBe('');
  expect(await button('Faster').isDisabled()).toBe(false);
});

test.each(screens)('the prompter: $name', async ({ name, screen }) => {
  const { page, show } = await openPrompter(screen);
  await show({ heard: lines.slice(0, 2).join(' ') });
  await page.getByTitle('The script follows your pace').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/prompter ${name}.png` });
  expect([...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])]).toEqual([]);
});
