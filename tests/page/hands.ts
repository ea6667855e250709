import type { BrowserContextOptions, Locator, Page } from 'playwright-core';
import { desktopWindow, phoneScreen, pressKeys } from './browser.ts';

/** One way to handle the page, and nothing but that way. */
export interface Hand {
  by: string;
  screen: BrowserContextOptions;
  press(target: Locator): Promise<void>;
  /** Opens the target's context menu. */
  hold(target: Locator): Promise<void>;
  /** Puts the caret into a field. */
  enter(field: Locator): Promise<void>;
}

export const mouse: Hand = {
  by: 'mouse',
  screen: desktopWindow,
  press: (target) => pressUntilTaken(target, () => target.click()),
  hold: (target) => target.click({ button: 'right' }),
  enter: (field) => field.click(),
};

export const finger: Hand = {
  by: 'touch',
  screen: phoneScreen,
  press: (target) => pressUntilTaken(target, () => target.tap()),
  async hold(target) {
    const page = target.page();
    await target.tap({ trial: true });
    const { x, y, width, height } = (await target.boundingBox())!;
    const device = await page.context().newCDPSession(page);
    const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
    await device.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
    await page.getByRole('menu').waitFor();
    await device.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  },
  enter: (field) => field.tap(),
};

export const keys: Hand = {
  by: 'keyboard',
  screen: desktopWindow,
  press: async (target) => pressKeys(await reach(target), 'Enter'),
  hold: async (target) => pressKeys(await reach(target), 'ContextMenu'),
  enter: async (field) => void (await reach(field)),
};

/**
 * The page takes no press on what came or moved there in less time than a person needs to read it. Who sees that nothing
 * happened presses again.
 */
async function pressUntilTaken(target: Locator, press: () => Promise<void>): Promise<void> {
  const page = target.page();
  for (let presses = 0; presses < 5; presses++) {
    const clicks = await page.evaluateHandle(() => {
      const seen = { taken: false };
      document.addEventListener('click', () => (seen.taken = true), { capture: true, once: true });
      return seen;
    });
    await press();
    // A press may lead to another page, and then it was taken.
    const taken = await clicks.evaluate((seen) => seen.taken).catch(() => true);
    if (taken || !(await target.isVisible())) return;
    await page.waitForTimeout(400);
  }
  throw new Error(`The page takes no press on ${target}.`);
}

/** By Tab, and by the arrow keys within a menu or a group of choices. Never by `focus()`. */
async function reach(target: Locator): Promise<Page> {
  for (let presses = 0; presses < 80; presses++) {
    const key = await target.evaluate((element) => {
      const focused = document.activeElement;
      if (element === focused) return undefined;
      if (element.closest('[role=menu], [role=radiogroup]')?.contains(focused)) return 'ArrowDown';
      const behind = focused && focused.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_PRECEDING;
      return behind ? 'Shift+Tab' : 'Tab';
    });
    if (!key) return target.page();
    await target.page().keyboard.press(key);
  }
  throw new Error(`The keyboard does not reach ${target}.`);
}
