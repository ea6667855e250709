import type { Page } from 'playwright-core';

const mostLinks = 20;
const longestLink = 4096;

/** All places in which a page shows the key of a two-factor set-up, as one text. It goes to nobody as it is. */
export async function readSetupTexts(page: Page): Promise<string> {
  const timeout = 5000;
  const texts = await Promise.all([
    page.ariaSnapshot({ mode: 'ai', timeout }).catch(() => ''),
    page
      .locator('body')
      .innerText({ timeout })
      .catch(() => ''),
    page
      .evaluate(setupLinks)
      .then((links) => links.filter((link) => link.length <= longestLink).slice(0, mostLinks))
      .catch(() => []),
  ]);
  return texts.flat().join('\n');
}

/** Runs in the page. */
function setupLinks(): string[] {
  const read = (selector: string, value: (element: Element) => string | null) =>
    [...document.querySelectorAll(selector)].map(value);
  return [
    ...read('a[href]', (link) => link.getAttribute('href')),
    ...read('input, textarea', (field) => (field as HTMLInputElement).value),
    ...read('[data-otpauth]', (element) => element.getAttribute('data-otpauth')),
    ...read('img[alt]', (image) => image.getAttribute('alt')),
  ].filter((text) => text !== null && /^\s*otpauth:/i.test(text)) as string[];
}
