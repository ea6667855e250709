import type { Page } from 'playwright-core';
import { OstrelError } from '../../../common/errors.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { keptBackText, watchForms } from '../../../common/in-page/kept-back-form.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { BrowserStep } from './browser-step.ts';
import { resolveTarget } from './resolve-target.ts';

const presses: readonly string[] = ['click', 'double_click', 'press'];
const answerMs = 1500;

/** Takes a step, which fails where the browser keeps the form back that it would send. */
export async function sendsForm(
  page: Page,
  { action, target }: BrowserStep,
  timeout: number,
  act: () => Promise<void>,
): Promise<void> {
  if (!presses.includes(action)) return act();
  const pressed = target ? await resolveTarget(page, target, timeout) : page.locator(':root');
  const watching = pressed.evaluateHandle(elementScript(watchForms, elementName), undefined, { timeout });
  const watch = await answerWithin(timeout, watching).catch(() => undefined);
  await act();
  // A page that went on to the next one has sent it.
  const ended =
    watch &&
    answerWithin(
      answerMs,
      watch.evaluate((one) => one.end()),
    );
  const problem = keptBackText((await ended?.catch(() => undefined)) ?? []);
  void watch?.dispose().catch(() => {});
  if (problem) throw new OstrelError('conflict', problem);
}
