import type { Frame, Page } from 'playwright-core';
import type { AgreedElement, ElementFacts } from '../../../common/browser/element-facts.ts';
import { secretFieldRules } from '../../../common/browser/secret-field-rules.ts';
import { OstrelError } from '../../../common/errors.ts';
import { clickedElement } from '../../../common/in-page/clicked-element.ts';
import { describeElement } from '../../../common/in-page/describe-element.ts';
import { focusedElement } from '../../../common/in-page/focused-element.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { pageSha256 } from '../../../common/in-page/sha256.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { clickActions } from '../consent/classify-step.ts';
import { actionError, goneError } from '../steps/action-error.ts';
import { answerWithin } from '../steps/answer-within.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import { clickedPlace } from '../steps/clicked-place.ts';
import { resolveTarget } from '../steps/resolve-target.ts';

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

/** What the step would click, or what its keys would go to. */
export async function readElement(
  page: Page,
  { action, target, offset }: TargetedStep,
  timeout: number,
): Promise<ElementFacts | null> {
  try {
    const element = target && resolveTarget(page, target);
    if (target?.ref && !(await answerWithin(timeout, page.getByRef(target.ref).count()).catch(() => 0))) {
      throw goneError(target);
    }
    if (!element || !clickActions.includes(action)) {
      // What takes no focus leaves the keys to whatever has it.
      await element?.focus({ timeout });
      return await answerWithin(timeout, readFocused(page.mainFrame()));
    }
    // Some buttons change once the pointer is there.
    const { element: clicked, position } = await clickedPlace(element, { action, offset }, timeout);
    await clicked.hover({ position, timeout });
    const script = elementScript(
      describeClicked,
      position ?? null,
      clickedElement,
      describeElement,
      pageSha256,
      secretFieldRules,
    );
    return await answerWithin(timeout, clicked.evaluate(script));
  } catch (error) {
    throw actionError(error, target);
  }
}

async function readFocused(frame: Frame): Promise<ElementFacts | null> {
  const focused = (await frame.evaluateHandle(focusedElement)).asElement();
  const inner = await focused?.contentFrame();
  if (inner) return readFocused(inner);
  return focused ? focused.evaluate(elementScript(describeElement, pageSha256, secretFieldRules)) : null;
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
