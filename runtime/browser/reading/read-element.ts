import { setTimeout } from 'node:timers/promises';
import type { ElementHandle, Frame, JSHandle, Page } from 'playwright-core';
import type { AgreedFacts, FrameWords, WebFacts } from '../../../common/browser/element-facts.ts';
import { readFrames } from '../../../common/browser/read-frames.ts';
import { webSteps } from '../../../common/browser/web-steps.ts';
import { editorIn } from '../../../common/in-page/editor-frame.ts';
import { focusedElement } from '../../../common/in-page/focused-element.ts';
import { frameReading, frameWords, isSeenFrame } from '../../../common/in-page/frame-words.ts';
import { guardPress, type PressGuard } from '../../../common/in-page/guard-press.ts';
import { elementScript } from '../../../common/in-page/page-script.ts';
import {
  frameUnder,
  guardTouched,
  isEditorFrame,
  pageParts,
  readTouched,
  type Touch,
} from '../../../common/in-page/touched-element.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { actionError } from '../steps/action-error.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import { type ActedOn, clickedPlace, type Scripted } from '../steps/clicked-place.ts';
import { resolveTarget } from '../steps/resolve-target.ts';
import { tookPassword } from './secret-fields.ts';

/** What the step acts on; without a target, that is the element with the keyboard. */
export type TargetedStep = Pick<BrowserStep, 'action' | 'target' | 'offset'>;

/** The page is about to be left, and may hang. */
const linkMs = 2000;

interface Touched {
  element: Scripted;
  touch: Touch;
}

/** What the step would click, or what its keys would go to. */
export async function readElement(page: Page, step: TargetedStep, timeout: number): Promise<WebFacts | null> {
  const { target } = step;
  try {
    const element = target && (await resolveTarget(page, target, timeout));
    const found = await touchElement(page, element, step, timeout);
    if (!found) return null;
    const reading = found.element.evaluate(elementScript(readTouched, found.touch, pageParts));
    const facts = await answerWithin(timeout, reading);
    if (!facts) return null;
    const isClicked = webSteps[step.action].by === 'click';
    const field = isClicked ? null : (await found.element.evaluateHandle((one) => one)).asElement();
    const isPassword = field && (await answerWithin(timeout, tookPassword(field)));
    const frames = await wordsInFrames(page, facts.address);
    return { ...facts, ...(isPassword && { takesPassword: true }), frames };
  } catch (error) {
    throw actionError(error, target);
  }
}

/** Of all pages in the tab but this one. */
function wordsInFrames(page: Page, address: string): Promise<FrameWords[]> {
  const others = page.frames().filter((frame) => frame.url() !== address);
  return readFrames(
    others.map((frame) => ({
      address: frame.url(),
      words: () => frame.evaluate(frameWords, frameReading),
      isSeen: () => isSeen(frame),
    })),
  );
}

async function isSeen(frame: Frame): Promise<boolean> {
  const outer = frame.parentFrame();
  if (!outer) return true;
  const owner = await frame.frameElement();
  return (await owner.evaluate(elementScript(isSeenFrame))) && isSeen(outer);
}

/** The page that a click on the element would reach: that of a frame, where one lies there. */
export async function clickedPage(element: ElementHandle, step: TargetedStep, timeout: number) {
  const { element: clicked, position } = await clickedPlace(element, step, timeout);
  const touched = await answerWithin(timeout, innermost({ element: clicked, touch: { click: { at: position } } }));
  return answerWithin(
    timeout,
    touched.element.evaluateHandle((found) => found.ownerDocument),
  );
}

/** The frame that the step reaches; nothing when it reaches no element. */
export async function reachedFrame(page: Page, step: TargetedStep, timeout: number): Promise<Frame | undefined> {
  const element = step.target && (await resolveTarget(page, step.target, timeout));
  const found = await touchElement(page, element, step, timeout).catch((error: unknown) => {
    throw actionError(error, step.target);
  });
  const touched = await found?.element.evaluateHandle((one) => one);
  return (await touched?.asElement()?.ownerFrame()) ?? undefined;
}

/** The link on the page that leads to this address. */
export async function readLink(page: Page, address: string): Promise<WebFacts | null> {
  const find = (url: string): Element | null => [...document.links].find(({ href }) => href === url) ?? null;
  const link = (await answerWithin(linkMs, page.evaluateHandle(find, address))).asElement();
  const facts = link && (await answerWithin(linkMs, link.evaluate(elementScript(readTouched, {}, pageParts))));
  return facts && { ...facts, frames: await wordsInFrames(page, facts.address) };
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
  const script = found && elementScript(guardTouched, found.touch, agreed, readTouched, guardPress, pageParts);
  return script && answerWithin(timeout, found.element.evaluateHandle(script));
}

/** Some elements change once the pointer or the keyboard is there. */
async function touchElement(
  page: Page,
  element: ActedOn | undefined,
  { action, offset }: TargetedStep,
  timeout: number,
): Promise<Touched | undefined> {
  if (element && webSteps[action].by === 'click') {
    const { element: clicked, position } = await clickedPlace(element, { action, offset }, timeout);
    await untilEnabled(clicked, timeout);
    await clicked.hover({ position, timeout });
    return answerWithin(timeout, innermost({ element: clicked, touch: { click: { at: position } } }));
  }
  if (element && webSteps[action].by !== 'keys') return { element, touch: {} };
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
  const under = await touched.element.evaluateHandle(elementScript(frameUnder, touched.touch, pageParts));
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
