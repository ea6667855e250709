import type { Locator, Page } from 'playwright-core';

export function button(within: Page | Locator, name: string): Locator {
  return within.getByRole('button', { name, exact: true });
}

export async function choose(page: Page, select: string, option: string | RegExp): Promise<void> {
  await page.getByRole('combobox', { name: select, exact: true }).click();
  await page.getByRole('option', { name: option }).click();
}

/** Everything a script in the page could read: its markup, its fields, its address and what it stored. */
export function readablePage(page: Page): Promise<string> {
  return page.evaluate(() => {
    const typed = [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value);
    return JSON.stringify([document.body.outerHTML, typed, location.href, localStorage, sessionStorage]);
  });
}
