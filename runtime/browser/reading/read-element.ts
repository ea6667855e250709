import type { Page } from 'playwright-core';
import type { AgreedElement, ElementFacts } from '../../../common/browser/element-facts.ts';
import { secretFieldRules } from '../../../common/browser/secret-field-rules.ts';
import { OstrelError } from '../../../common/errors.ts';
import { clickedElement } from '../../../common/in-page/clicked-element.ts';
import { describeElement } from '../../../common/in-page/describe-element.ts';
import { elementScript, pageScript } from '../../../common/in-page/page-script.ts';
import { pageSha256 } from '../../../common/in-page/sha256.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { actionError, goneError } from '../steps/action-error.ts';
import { answerWithin } from '../steps/answer-within.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import { resolveTarget } from '../steps/resolve-target.ts';

const ofFocused = pageScript(describeElement, null, pageSha256, secretFieldRules);

function describeClicked(
  element: Element | null,
  offset: Point | null,
  find: typeof clickedElement,
  describe: typeof describeElement,
  sha256: typeof pageSha256,
  rules: typeof secretFieldRules,
): ElementFacts | null {
  return describe(element && find(element, offset), sha256, rules);
}

/** What the step acts on; without a target, that is the element with the keyboard. */
export type TargetedStep = Pick<BrowserStep, 'action' | 'target' | 'offset'>;

/** What the step would touch. */
export async function readElement(
  page: Page,
  { action, target, offset }: TargetedStep,
  timeout: number,
): Promise<ElementFacts | null> {
  try {
    if (!target) return await answerWithin(timeout, page.evaluate<ElementFacts | null>(ofFocused));
    const element = resolveTarget(page, target);
    if (target.ref && (await answerWithin(timeout, element.count()).catch(() => 0)) === 0) throw goneError(target);
    const clicks = action === 'click' || action === 'double_click';
    if (clicks) await element.scrollIntoViewIfNeeded({ timeout });
    const script = clicks
      ? elementScript(describeClicked, offset ?? null, clickedElement, describeElement, pageSha256, secretFieldRules)
      : elementScript(describeElement, pageSha256, secretFieldRules);
    return await answerWithin(timeout, element.evaluate(script, undefined, { timeout }));
  } catch (error) {
    throw actionError(error, target);
  }
}

/** Fails unless the element is still the one that the person agreed to. */
export async function recheckElement(
  page: Page,
  step: TargetedStep,
  agreed: AgreedElement,
  timeout: number,
): Promise<void> {
  const found = await readElement(page, step, timeout);
  if (found && found.role === agreed.role && found.name === agreed.name) return;
  const now = found ? inWords(found) : 'nothing';
  throw new OstrelError(
    'conflict',
    `The element is not what the person agreed to any more (it was ${inWords(agreed)}, it is ${now}) – nothing was done. Take a new browser.snapshot and ask again.`,
  );
}

function inWords({ role, name }: AgreedElement): string {
  return JSON.stringify(`${role} ${name}`.trim());
}
