import type { Page } from 'playwright-core';
import { firstChars } from '../../../common/text/cut-text.ts';
import { answerWithin } from '../steps/answer-within.ts';

const titleMs = 1500;
const longestTitle = 300;
const longestAddress = 2000;

/** Address and title as others may read them. The page writes both, at any length, and one that hangs has no title. */
export async function pageLook(page: Page, redact: (text: string) => string): Promise<{ url: string; title: string }> {
  const title = await answerWithin(titleMs, page.title()).catch(() => '');
  return { url: shownAddress(page, redact), title: shown(title, redact, longestTitle) };
}

export function shownAddress(page: Page, redact: (text: string) => string): string {
  return shown(page.url(), redact, longestAddress);
}

function shown(text: string, redact: (text: string) => string, longest: number): string {
  return firstChars(redact(firstChars(text, 10 * longest)), longest);
}
