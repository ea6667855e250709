import type { Page } from 'playwright-core';
import { errorText } from '../../../common/errors.ts';
import { actionError } from '../steps/action-error.ts';
import { resolveTarget } from '../steps/resolve-target.ts';

/** What stands in a field, or the visible text of another element. */
export async function readFieldValue(
  page: Page,
  ref: string,
  timeout: number,
): Promise<{ value: string; password: boolean }> {
  const element = await resolveTarget(page, { ref }, timeout);
  try {
    const value = await element.inputValue({ timeout });
    const type = await element.getAttribute('type', { timeout }).catch(() => null);
    return { value, password: type?.toLowerCase() === 'password' };
  } catch (error) {
    if (!/not an? <?(input|textarea|select)/i.test(errorText(error))) throw actionError(error, { ref });
    const text = await element.innerText({ timeout }).catch((failure: unknown) => {
      throw actionError(failure, { ref });
    });
    return { value: text.trim(), password: false };
  }
}
