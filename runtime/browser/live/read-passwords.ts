import type { Page } from 'playwright-core';
import { evaluateInFrames } from '../reading/evaluate-in-frames.ts';

/** What stands in the password fields of the page itself. */
export async function readPasswords(page: Page): Promise<string[]> {
  const read = `[...document.querySelectorAll('input[type=password]')].map((field) => field.value)`;
  const values = (await evaluateInFrames<string[]>(page, read)).flat();
  return values.filter((value) => typeof value === 'string' && value && value.length <= 500).slice(0, 20);
}
