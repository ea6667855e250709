import { isDeepStrictEqual } from 'node:util';
import type { ElementHandle, Frame, Page } from 'playwright-core';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import type { SecretCare } from '../../../common/browser/side-request.ts';
import { OstrelError } from '../../../common/errors.ts';
import { enterText } from '../../../common/in-page/enter-text.ts';
import { formHosts } from '../../../common/in-page/form-hosts.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { typeText } from '../../../common/in-page/type-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { coverField, isSecretFieldElement } from '../reading/secret-fields.ts';
import type { BrowserStep } from './browser-step.ts';
import { goneError, resolveTarget } from './resolve-target.ts';

const movedText =
  'The field or its form went to another site, or to another place on the page meanwhile; nothing was entered. Take a new browser.snapshot.';
const plainFieldText =
  'This field shows what is typed, and stored passwords and card data go into secret fields only; nothing was entered. I look for the field that the page means for it, or ask the person to enter it in my browser.';
const noFieldText = 'A stored secret goes into a field that takes text, and this is none; nothing was entered.';

/** Where a stored value goes, and how it is to be handled there. */
export interface Receiver {
  /** Empty when nobody can say. */
  host: string;
  /** Others to which its form would hand it. */
  formHosts: string[];
  care: SecretCare;
}

/** The hosts that get what is entered in the element. Refuses a field that would show a password. */
export async function receiverOf(
  page: Page,
  target: ElementTarget,
  care: SecretCare,
  timeoutMs: number,
): Promise<Receiver> {
  const element = await handleOf(page, target, timeoutMs);
  try {
    if (care === 'secret-field') await answerWithin(timeoutMs, checkIsSecret(element));
    const host = await answerWithin(timeoutMs, hostOfElement(element));
    return { host, formHosts: await answerWithin(timeoutMs, element.evaluate(elementScript(formHosts))), care };
  } finally {
    element.dispose().catch(() => {});
  }
}

/** Enters a stored value, in the very element that was found to be of this host, and keeps it covered there. */
export async function enterStored(
  page: Page,
  step: Pick<BrowserStep, 'action' | 'target' | 'value'>,
  receiver: Receiver,
  timeout: number,
): Promise<void> {
  const { host, care } = receiver;
  const element = await handleOf(page, step.target ?? {}, timeout);
  const frame = await element.ownerFrame();
  if (!frame || (await answerWithin(timeout, hostOfFrame(frame))) !== host)
    throw new OstrelError('conflict', movedText);
  const hosts = await answerWithin(timeout, element.evaluate(elementScript(formHosts)));
  if (!isDeepStrictEqual(hosts, receiver.formHosts)) throw new OstrelError('conflict', movedText);
  if (care === 'shown') return enter(element, frame, step, receiver, timeout);
  // The page may have changed the field while the person was asked.
  if (care === 'secret-field') await answerWithin(timeout, checkIsSecret(element));
  await answerWithin(timeout, coverField(element));
  try {
    await enter(element, frame, step, receiver, timeout);
  } finally {
    // The page may be gone by now.
    await answerWithin(timeout, coverField(element)).catch(() => {});
  }
}

async function checkIsSecret(element: ElementHandle): Promise<void> {
  if (!(await isSecretFieldElement(element))) throw new OstrelError('forbidden', plainFieldText);
}

async function enter(
  element: ElementHandle,
  frame: Frame,
  { action, value = '' }: Pick<BrowserStep, 'action' | 'value'>,
  { host, care }: Receiver,
  timeout: number,
): Promise<void> {
  if (await answerWithin(timeout, isInOthersPage(frame, host))) {
    await element.waitForElementState('editable', { timeout });
    const entered = await answerWithin(timeout, element.evaluate(elementScript(enterText, value)));
    if (!entered) throw new OstrelError('conflict', noFieldText);
    return;
  }
  if (action === 'fill') return element.fill(value, { timeout });
  // A password stays in its field, wherever the page takes the keyboard.
  const typed = element.evaluate(elementScript(typeText, value, care !== 'secret-field'));
  if (!(await answerWithin(Math.max(timeout, 40 * value.length), typed)))
    throw new OstrelError('conflict', noFieldText);
}

async function handleOf(page: Page, target: ElementTarget, timeout: number): Promise<ElementHandle> {
  const element = await resolveTarget(page, target, timeout);
  const handle = await element.elementHandle({ timeout });
  return handle ?? Promise.reject(goneError(target));
}

async function hostOfElement(element: ElementHandle): Promise<string> {
  const frame = await element.ownerFrame();
  return frame ? hostOfFrame(frame) : '';
}

async function hostOfFrame(frame: Frame): Promise<string> {
  // A blob's address has its site in its origin alone.
  const origin = tryParseUrl(frame.url())?.origin ?? '';
  const host = tryParseUrl(origin)?.hostname;
  const parent = frame.parentFrame();
  if (host || !parent) return host ?? '';
  return frame.url() === 'about:srcdoc' || (await isOpenToParent(frame)) ? hostOfFrame(parent) : '';
}

/** A frame without an address may have been emptied, and written, by a site that is not its parent's. */
async function isOpenToParent(frame: Frame): Promise<boolean> {
  const owner = await frame.frameElement();
  return owner.evaluate((element) => (element as Partial<HTMLIFrameElement>).contentDocument != null);
}

async function isInOthersPage(frame: Frame, host: string): Promise<boolean> {
  const parent = frame.parentFrame();
  return parent !== null && ((await hostOfFrame(parent)) !== host || isInOthersPage(parent, host));
}
