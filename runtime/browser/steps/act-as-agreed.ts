import type { ElementHandle, Page } from 'playwright-core';
import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { OstrelError } from '../../../common/errors.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { guardElement, type TargetedStep } from '../reading/read-element.ts';
import { resolveTarget } from './resolve-target.ts';

const changedText =
  'The page is not what the person agreed to any more: the button, the text, whom it goes to or the amount changed – nothing was done. Take a new browser.snapshot and ask again.';

/** Takes the step on the very element that was read, and only while the page says what the person read. */
export async function actAsAgreed(
  page: Page,
  step: TargetedStep,
  agreed: AgreedFacts,
  timeout: number,
  act: (element: ElementHandle | undefined) => Promise<void>,
): Promise<void> {
  const target = step.target && (await resolveTarget(page, step.target, timeout));
  const element = (await target?.elementHandle({ timeout })) ?? undefined;
  const guard = await guardElement(page, element, step, agreed, timeout);
  if (!guard || (await guard.evaluate((one) => one.refused && one.end())))
    throw new OstrelError('conflict', changedText);
  const failure = await act(element).then(
    () => undefined,
    (error: unknown) => ({ error }),
  );
  // The step may have left the page, and the guard with it.
  const refused = await answerWithin(
    timeout,
    guard.evaluate((one) => one.end()),
  ).catch(() => false);
  if (refused) throw new OstrelError('conflict', changedText);
  if (failure) throw failure.error;
}
