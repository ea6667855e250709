import type { Page } from 'playwright-core';
import type { AgreedElement, ElementFacts } from '../../../common/browser/element-facts.ts';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { paymentHostPrefixes, paymentHosts } from '../../../common/browser/payment-hosts.ts';
import { OstrelError } from '../../../common/errors.ts';
import { describeElement } from '../../../common/in-page/describe-element.ts';
import { elementScript, pageScript } from '../../../common/in-page/page-script.ts';
import { pageSha256 } from '../../../common/in-page/sha256.ts';
import { actionError, goneError } from '../steps/action-error.ts';
import { resolveTarget } from '../steps/resolve-target.ts';

const rules = { payment: paymentHosts, paymentPrefixes: paymentHostPrefixes };
const ofFocused = pageScript(describeElement, null, pageSha256, rules);
const ofElement = elementScript(describeElement, pageSha256, rules);

/** What a step on the target would touch; without a target, on the element that has the keyboard. */
export async function readElement(
  page: Page,
  target: ElementTarget | undefined,
  timeout: number,
): Promise<ElementFacts | null> {
  try {
    if (!target) return await page.evaluate<ElementFacts | null>(ofFocused);
    const element = resolveTarget(page, target);
    if (target.ref && (await element.count().catch(() => 0)) === 0) throw goneError(target);
    return await element.evaluate(ofElement, undefined, { timeout });
  } catch (error) {
    throw actionError(error, target);
  }
}

/** Fails unless the element is still the one that the person agreed to. */
export async function recheckElement(
  page: Page,
  target: ElementTarget | undefined,
  agreed: AgreedElement,
  timeout: number,
): Promise<void> {
  const found = await readElement(page, target, timeout);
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
