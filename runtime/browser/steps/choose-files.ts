import type { Locator } from 'playwright-core';
import { OstrelError } from '../../../common/errors.ts';
import { isFileField } from '../../../common/in-page/is-file-field.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import type { BrowserStep } from './browser-step.ts';
import type { ActedOn } from './clicked-place.ts';
import type { ActionPlace } from './perform-action.ts';

/** False for a button, behind which most sites keep the file field. */
export function takesFiles(element: Locator, timeout: number): Promise<boolean> {
  return element.evaluate(elementScript(isFileField), undefined, { timeout });
}

/** Presses a button that asks for files, and gives it these. */
export async function chooseFiles(
  element: ActedOn,
  { files = [] }: BrowserStep,
  { page, timeoutMs: timeout, pressMs: delay }: ActionPlace,
): Promise<void> {
  const asked = page.waitForEvent('filechooser', { timeout }).catch(() => undefined);
  await element.click({ timeout, delay });
  const chooser = await asked;
  if (!chooser) {
    const text = 'It was clicked and asked for no file. I name the button that does, or the file field by css.';
    throw new OstrelError('conflict', text);
  }
  await chooser.setFiles(files, { timeout });
}
