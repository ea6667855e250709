import { setTimeout } from 'node:timers/promises';
import type { ElementHandle, Frame, JSHandle, Page } from 'playwright-core';
import type { AgreedFacts, ElementFacts } from '../../../common/browser/element-facts.ts';
import { priceRules } from '../../../common/browser/price-words.ts';
import { secretFieldRules } from '../../../common/browser/secret-field-rules.ts';
import { clickedElement } from '../../../common/in-page/clicked-element.ts';
import { describeElement, type PageParts } from '../../../common/in-page/describe-element.ts';
import { editorIn } from '../../../common/in-page/editor-frame.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { addressBadges, cardField, filledFields } from '../../../common/in-page/filled-fields.ts';
import { focusedElement } from '../../../common/in-page/focused-element.ts';
import { guardPress, type PressGuard } from '../../../common/in-page/guard-press.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { readSurroundings } from '../../../common/in-page/read-surroundings.ts';
import { shownWords } from '../../../common/in-page/shown-words.ts';
import { messageFieldWords } from '../../consent/label-words.ts';
import { clickActions, keyActions } from '../../consent/step-kinds.ts';
import { actionError, goneError } from '../steps/action-error.ts';
import { answerWithin } from '../steps/answer-within.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import { type ActedOn, clickedPlace, type Scripted } from '../steps/clicked-place.ts';
import { resolveTarget } from '../steps/resolve-target.ts';

/** What the step acts on; without a target, that is the element with the keyboard. */
export type TargetedStep = Pick<BrowserStep, 'action' | 'target' | 'offset'>;

interface Touch {
  click?: Parameters<typeof clickedElement>[1];
}

interface Touched {
  element: Scripted;
  touch: Touch;
}

const parts: PageParts & { clickedElement: typeof clickedElement; describeElement: typeof describeElement } = {
  nameOf: elementName,
  editorIn,
  filledFields,
  addressBadges,
  readSurroundings,
  shownWords,
  rules: { ...priceRules, paymentHosts: secretFieldRules.paymentHosts, message: messageFieldWords.source },
  cardField,
  clickedElement,
  describeElement,
};

/** Runs in the page. */
function readTouched(element: Element | null, { click }: Touch, page: typeof parts): ElementFacts | null {
  const touched = element && click ? page.clickedElement(element, click).element : element;
  return page.describeElement(touched, page);
}

/** Runs in the page: the frame that a click lands on, and the point of the page within. */
function frameUnder(element: Element | null, { click = {} }: Touch, page: typeof parts) {
  const { element: frame, x, y } = page.clickedElement(element ?? document.documentElement, click);
  if (!(frame instanceof HTMLIFrameElement) || page.editorIn(frame)) return { frame: null, at: { x, y } };
  const { left, top, width, height } = frame.getBoundingClientRect();
  const { paddingLeft, paddingTop } = getComputedStyle(frame);
  const at = {
    x: ((x - left) * frame.offsetWidth) / width - frame.clientLeft - Number.parseFloat(paddingLeft),
    y: ((y - top) * frame.offsetHeight) / height - frame.clientTop - Number.parseFloat(paddingTop),
  };
  return { frame, at };
}

/** Runs in the page. */
function isEditorFrame(element: Element | null, find: typeof editorIn): boolean {
  return find(element) !== undefined;
}

/** Runs in the page. */
function guardTouched(
  element: Element | null,
  touch: Touch,
  agreed: AgreedFacts,
  read: typeof readTouched,
  guard: typeof guardPress,
  page: typeof parts,
): PressGuard {
  return guard(() => read(element, touch, page), agreed);
}

/** What the step would click, or what its keys would go to. */
export async function readElement(page: Page, step: TargetedStep, timeout: number): Promise<ElementFacts | null> {
  const { target } = step;
  try {
    const element = target && resolveTarget(page, target);
    if (target?.ref && !(await answerWithin(timeout, page.getByRef(target.ref).count()).catch(() => 0))) {
      throw goneError(target);
    }
    const found = await touchElement(page, element, step, timeout);
    if (!found) return null;
    return await answerWithin(timeout, found.element.evaluate(elementScript(readTouched, found.touch, parts)));
  } catch (error) {
    throw actionError(error, target);
  }
}

/** From now on a press passes only while the page says what was agreed to. */
export async function guardElement(
  page: Page,
  element: ElementHandle | undefined,
  step: TargetedStep,
  agreed: AgreedFacts,
  timeout: number,
): Promise<JSHandle<PressGuard> | undefined> {
  const found = await touchElement(page, element, step, timeout);
  const script = found && elementScript(guardTouched, found.touch, agreed, readTouched, guardPress, parts);
  return script && answerWithin(timeout, found.element.evaluateHandle(script));
}

/** Some elements change once the pointer or the keyboard is there. */
async function touchElement(
  page: Page,
  element: ActedOn | undefined,
  { action, offset }: TargetedStep,
  timeout: number,
): Promise<Touched | undefined> {
  if (element && clickActions.includes(action)) {
    const { element: clicked, position } = await clickedPlace(element, { action, offset }, timeout);
    await untilEnabled(clicked, timeout);
    await clicked.hover({ position, timeout });
    return answerWithin(timeout, innermost({ element: clicked, touch: { click: { at: position } } }));
  }
  if (element && !keyActions.includes(action)) return { element, touch: {} };
  // What takes no focus leaves the keys to whatever has it.
  await element?.focus({ timeout });
  const focused = await answerWithin(timeout, focusedIn(page.mainFrame()));
  return focused && { element: focused, touch: {} };
}

/** The click would wait for it, and by then a "Continue" may have become a "Pay now". */
async function untilEnabled(element: Pick<ActedOn, 'isEnabled'>, timeout: number): Promise<void> {
  const until = performance.now() + timeout;
  while (!(await element.isEnabled({ timeout }))) {
    if (performance.now() > until) throw new Error(`Timeout ${timeout}ms exceeded: the element is not enabled`);
    await setTimeout(50);
  }
}

/** A click on a frame presses what lies there in it, which may be the button of another site. */
async function innermost(touched: Touched): Promise<Touched> {
  const under = await touched.element.evaluateHandle(elementScript(frameUnder, touched.touch, parts));
  const frame = await (await under.getProperty('frame')).asElement()?.contentFrame();
  if (!frame) return touched;
  const at = await under.evaluate((found) => found.at);
  const hit = await frame.evaluateHandle(({ x, y }) => document.elementFromPoint(x, y) ?? document.documentElement, at);
  return innermost({ element: hit, touch: { click: { at, inView: true } } });
}

async function focusedIn(frame: Frame): Promise<ElementHandle | undefined> {
  const focused = (await frame.evaluateHandle(focusedElement)).asElement() ?? undefined;
  const isEditor = await focused?.evaluate(elementScript(isEditorFrame, editorIn));
  const inner = isEditor ? null : await focused?.contentFrame();
  return inner ? focusedIn(inner) : focused;
}
