import type { ElementHandle, Locator, Page, Selectors } from 'playwright-core';
import type { NamedBy } from '../../../common/browser/element-target.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { guardPress } from '../../../common/in-page/guard-press.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { readThings } from '../../../common/in-page/read-things.ts';
import { readThingsEngine } from '../../../common/in-page/read-things-engine.ts';
import { thingWords } from '../../../common/in-page/thing-words.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';

const engine = 'as-read';
const answerMs = 1500;
let registered: Promise<void> | undefined;

/** Before the first browser starts. */
export function registerReadThings(selectors: Selectors): Promise<void> {
  const content = pageScript(readThingsEngine, readThings, thingWords, elementName, guardPress);
  registered ??= selectors.register(engine, { content }, { contentScript: true });
  return registered;
}

/** Each element is now what the agent is about to read. */
export async function noteRead(page: Page, look: 'page' | 'part'): Promise<void> {
  // A frame that hangs shows nothing either.
  const noted = page.frames().map((frame) => answerWithin(answerMs, frame.locator(`${engine}=${look}`).count()));
  await Promise.allSettled(noted);
}

/** The agent was shown these elements, and nothing else of the page. */
export async function noteSeen(page: Page, refs: readonly string[]): Promise<void> {
  const noted = refs.map((ref) => answerWithin(answerMs, page.getByRef(ref).locator(`${engine}=seen`).count()));
  await Promise.allSettled(noted);
}

/** Finds the same, but for an element that has become another thing since the agent read it. */
export function asRead(found: Locator, by: NamedBy): Locator {
  return found.locator(`${engine}=${by}`);
}

/** Takes a step on the element. False when it became another thing before the press began, which the page then swallows. */
export async function whileAsRead(
  element: ElementHandle,
  by: NamedBy,
  timeoutMs: number,
  act: () => Promise<void>,
): Promise<boolean> {
  await answerWithin(timeoutMs, element.$(`${engine}=guard ${by}`));
  // The step may have left the page, and the guard with it.
  const isRefused = async () =>
    (await answerWithin(timeoutMs, element.$(`${engine}=refused`)).catch(() => null)) !== null;
  try {
    await act();
  } catch (error) {
    if (await isRefused()) return false;
    throw error;
  }
  return !(await isRefused());
}
