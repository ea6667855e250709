import { expect, test } from 'vitest';
import { newProfile, pressKeys } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { desktopProcess } from './desktop-process.ts';

test('the bubble has its home beside the title: a press shows it, and a pull takes it along', async () => {
  const runtime = await launchSetUpRuntime();
  const page = await (await newProfile()).newPage();
  await page.addInitScript(desktopProcess, runtime.token);
  await page.addInitScript(() => {
    const gestures: string[] = [];
    Object.assign(globalThis, { gestures });
    Object.assign(globalThis.ostrel!, {
      bubbleState: async () => ({ available: true, out: false }),
      bubbleHandle: (gesture: string) => void (gestures.at(-1) !== gesture && gestures.push(gesture)),
    });
  });
  await page.goto(`${runtime.url}/#/chats`);
  const handle = page.getByRole('button', { name: 'Show or move the floating Tamsel bubble' });
  const gestures = () => page.evaluate('gestures.splice(0)');
  await handle.press('Enter');
  await handle.click();
  expect(await gestures()).toEqual(['press']);

  const { x, y, width, height } = (await handle.boundingBox())!;
  const drag = async (byX: number) => {
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + 200, y + 100, { steps: 4 });
    await page.mouse.move(x + width / 2 + byX, y + height / 2);
    await page.mouse.up();
    return gestures();
  };
  expect([await drag(23), await drag(21)]).toEqual([
    ['pull', 'move', 'drop'],
    ['pull', 'move', 'park'],
  ]);
  await page.getByRole('button', { name: 'Hide sidebar' }).click();
  await page.getByRole('button', { name: 'Show sidebar' }).waitFor();
  expect(await handle.count()).toBe(0);

  await pressKeys(page, 'Control+k', 'k', 'e', 'y', 'Enter');
  const help = page.getByRole('dialog', { name: 'Keyboard shortcuts' });
  await help.getByText('Open or close the bubble').waitFor();
});
