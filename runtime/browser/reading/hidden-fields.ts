import type { Locator, Page } from 'playwright-core';
import { secretFieldRules } from '../../../common/browser/secret-field-rules.ts';
import { hiddenMark, markSecretFields } from '../../../common/in-page/mark-secret-fields.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { evaluateInFrames } from './evaluate-in-frames.ts';

const mostValues = 40;
const marker = pageScript(markSecretFields, hiddenMark, secretFieldRules);

/** What stands in the secret fields of all frames, which are marked from then on. */
export async function findHiddenFieldValues(page: Page): Promise<string[]> {
  const answers = await evaluateInFrames<string[]>(page, marker);
  // The page may have put its own functions in the place of those that answer.
  const texts = answers.flat().filter((value) => typeof value === 'string');
  const values = texts.filter((value) => value.trim().length >= 3 && value.length <= 500);
  return [...new Set(values.flatMap((value) => [value, ...bareDigits(value)]))].slice(0, mostValues);
}

/** The secret fields of all frames, for a picture that leaves them out. */
export async function hiddenFieldMasks(page: Page): Promise<Locator[]> {
  await findHiddenFieldValues(page);
  return page.frames().map((frame) => frame.locator(`[${hiddenMark}]`));
}

function bareDigits(value: string): string[] {
  return /^[\d \u00a0-]{12,23}$/.test(value) && /\D/.test(value) ? [value.replace(/\D/g, '')] : [];
}
