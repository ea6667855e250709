import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { inputTypes } from '../../../common/browser/input-types.ts';
import { webSteps } from '../../../common/browser/web-steps.ts';
import {
  notChosenText,
  notHeldText,
  notTakenText,
  takesWhole,
  typesWhole,
  wholeValue,
} from '../../../common/browser/whole-fields.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { chooseOptions, fieldFacts, heldValue, setFieldValue } from '../../../common/in-page/field-functions.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { BrowserStep } from './browser-step.ts';
import { type ActedOn, clickedPlace, type Scripted } from './clicked-place.ts';

const furthestScroll = 20_000;
const longestTyped = 2000;

const sendsAgain =
  'This page is the answer to a form, and loading it again would send the form again. Open its address instead.';

export interface ActionPlace {
  page: Page;
  timeoutMs: number;
  /** How long the button stays down. */
  pressMs: number;
  signal?: AbortSignal;
}

/** Refuses what cannot work, before the page is touched. */
export function checkStep({ action, target, value, values, key, files, amount = 0 }: BrowserStep): void {
  if (action === 'drag') {
    throwBadRequest("drag works in the person's browser (where: chat or global), not in my own.");
  }
  if ((webSteps[action].needs !== 'nothing' || action === 'type') && !target)
    throwBadRequest(`${action} needs a target element.`);
  if ((action === 'fill' || action === 'type') && value === undefined) throwBadRequest(`${action} needs a value.`);
  if (action === 'type' && (value ?? '').length > longestTyped) {
    throwBadRequest('Type at most 2000 characters at once (use fill for long text).');
  }
  if (action === 'press' && !/^[a-z\d+]{1,40}$/i.test((key ?? '').replace(/[-_\s]/g, ''))) {
    throwBadRequest('press needs a key like "Enter", "Tab", "Escape" or "Control+A".');
  }
  if (action === 'select' && !values && value === undefined) {
    throwBadRequest('select needs values (option labels or values).');
  }
  if (action === 'upload' && !files) throwBadRequest('upload needs files.');
  if (action === 'scroll' && !(Math.abs(amount) <= furthestScroll)) {
    throwBadRequest('Scroll by at most 20000 pixels.');
  }
}

/** One checked action on an element. */
export async function actOnElement(element: ActedOn, step: BrowserStep, place: ActionPlace): Promise<void> {
  const { action, value = '', values, key = '', files = [] } = step;
  const { timeoutMs: timeout, pressMs: delay } = place;
  switch (action) {
    case 'click':
      // Never tried out before (`trial`): in a frame that presses.
      return element.click({ timeout, delay });
    case 'double_click':
      return element.dblclick({ timeout });
    case 'right_click':
      return element.click({ button: 'right', timeout, delay });
    case 'fill':
      return fillField(element, value, place);
    case 'type':
      if (typesWhole(await readFieldFacts(element, timeout), value)) return fillField(element, value, place);
      return typeText(element, value, { delay: 15, timeout: Math.max(timeout, 40 * value.length) });
    case 'press':
      return element.press(pressedKeys(key), { timeout });
    case 'select':
      return chooseIn(element, values ?? [value], place);
    case 'check':
    case 'uncheck': {
      const { element: clicked, position } = await clickedPlace(element, step, timeout);
      return clicked.setChecked(action === 'check', { position, timeout });
    }
    case 'hover':
      return element.hover({ timeout });
    case 'scroll_into_view':
      return element.scrollIntoViewIfNeeded({ timeout });
    case 'upload':
      return element.setInputFiles(files, { timeout });
    case 'scroll':
      await element.scrollIntoViewIfNeeded({ timeout });
      // The wheel turns what lies under the mouse.
      await element.hover({ timeout, force: true });
      return actOnPage(step, place);
    default:
      return actOnPage(step, place);
  }
}

function typeText(element: ActedOn, text: string, options: { delay: number; timeout: number }): Promise<void> {
  return 'pressSequentially' in element ? element.pressSequentially(text, options) : element.type(text, options);
}

const lookAgainMs = 100;

type Patience = Pick<ActionPlace, 'timeoutMs' | 'signal'>;

function readFieldFacts(element: Scripted, timeout: number): Promise<ReturnType<typeof fieldFacts>> {
  return inField(element, timeout, fieldFacts, inputTypes);
}

/** Puts a text in place of what stands in a field, and sees that it is there. */
async function fillField(element: ActedOn, written: string, patience: Patience): Promise<void> {
  const { timeoutMs: timeout } = patience;
  const { type } = await readFieldFacts(element, timeout);
  if (type === 'select') throwBadRequest('This field is a list box: use select.');
  if (!takesWhole(type)) {
    await element.fill(written, { timeout });
    return checkHeld(element, type, written, timeout);
  }
  const whole = wholeValue(type, written);
  if ('problem' in whole) throwBadRequest(whole.problem);
  await whenReady(patience, async () => {
    const { disabled, readonly } = await readFieldFacts(element, timeout);
    return disabled || readonly
      ? `The field is ${disabled ? 'disabled' : 'read-only'}; nothing was entered.`
      : undefined;
  });
  const set = await inField(element, timeout, setFieldValue, whole.value);
  if ('bounds' in set) throwBadRequest(notTakenText(type, written, set.bounds));
  await checkHeld(element, type, set.held, timeout);
}

async function chooseIn(element: Scripted, wanted: string[], patience: Patience): Promise<void> {
  // The options may still be on their way, as the towns of a country that was chosen just before.
  await whenReady(patience, async () => {
    const choice = await inField(element, patience.timeoutMs, chooseOptions, wanted);
    if ('picked' in choice) return undefined;
    if (choice.refused === 'not-select') throwBadRequest('This is not a list box: I click it, then click the option.');
    if (choice.refused === 'disabled') return 'The list box is disabled.';
    const problem = notChosenText(choice, wanted);
    return choice.refused === 'no-option' ? problem : throwBadRequest(problem);
  });
}

/** Tries again for as long as it gives a problem, then fails with that. */
async function whenReady({ timeoutMs, signal }: Patience, attempt: () => Promise<string | undefined>): Promise<void> {
  const latest = performance.now() + timeoutMs;
  for (;;) {
    signal?.throwIfAborted();
    const problem = await attempt();
    if (problem === undefined) return;
    if (performance.now() > latest) throw new OstrelError('conflict', problem);
    await sleep(lookAgainMs);
  }
}

/** The page may have changed it since, or taken it out again. One that went on to its next page has taken it. */
async function checkHeld(element: Scripted, type: string, text: string, timeout: number): Promise<void> {
  const held = await inField(element, timeout, heldValue).catch(() => undefined);
  const problem = held === undefined ? undefined : notHeldText(type, text, held);
  if (problem) throw new OstrelError('conflict', problem);
}

function inField<Given extends unknown[], Answer>(
  element: Scripted,
  timeout: number,
  main: (element: Element | null, ...given: Given) => Answer,
  ...given: Given
): Promise<Answer> {
  return answerWithin(timeout, element.evaluate(elementScript(main, ...given)));
}

/** One checked action without an element. */
export async function actOnPage(
  { action, key = '', amount = 600 }: BrowserStep,
  { page, timeoutMs }: ActionPlace,
): Promise<void> {
  const moving = { waitUntil: 'domcontentloaded', timeout: Math.max(timeoutMs, 15_000) } as const;
  switch (action) {
    case 'press':
      return answerWithin(timeoutMs, page.keyboard.press(pressedKeys(key)));
    case 'scroll':
      return answerWithin(timeoutMs, page.mouse.wheel(0, amount));
    case 'back':
      await page.goBack(moving);
      return;
    case 'forward':
      await page.goForward(moving);
      return;
    case 'reload':
      return reloadPage(page, moving);
    default:
      throwBadRequest(`Unknown browser action "${action}".`);
  }
}

/** To the driver a blank or a line break in it is a key too, which nobody was asked about. */
function pressedKeys(key: string): string {
  return key.replace(/\s/g, '');
}

/** Chromium asks nobody before it sends a form a second time, and an order with it. */
async function reloadPage(page: Page, options: Parameters<Page['reload']>[0]): Promise<void> {
  // The driver's own routes would wait for a page that hangs, as the detaching below does.
  const devtools = await page.context().newCDPSession(page);
  let held = false;
  try {
    const { targetInfo } = await devtools.send('Target.getTargetInfo');
    devtools.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
      const sends = frameId === targetInfo.targetId && request.method !== 'GET';
      held ||= sends;
      const answer = sends
        ? devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : devtools.send('Fetch.continueRequest', { requestId });
      answer.catch(() => {});
    });
    await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
    await page.reload(options);
  } catch (error) {
    throw held ? new OstrelError('conflict', sendsAgain) : error;
  } finally {
    devtools.detach().catch(() => {});
  }
}
