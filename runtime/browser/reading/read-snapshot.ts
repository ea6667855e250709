import type { Page } from 'playwright-core';

const longest = 24_000;

/** The page as an outline of roles, names, values and refs. */
export async function readSnapshot(page: Page, limit = longest): Promise<{ text: string; truncated: boolean }> {
  const text = await page.ariaSnapshot({ mode: 'ai', timeout: 15_000 });
  if (text.length <= limit) return { text, truncated: false };
  const end = text.lastIndexOf('\n', limit);
  const shown = text.slice(0, end > 0 ? end : limit);
  const more = `… (snapshot truncated: ${text.length - limit} more characters – use browser.extract or act on what is visible, then snapshot again)`;
  return { text: `${shown}\n${more}`, truncated: true };
}
