import type { ElementHandle, JSHandle, Locator } from 'playwright-core';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { tickLabel } from '../../../common/in-page/tick-label.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { BrowserStep } from './browser-step.ts';

/** A locator finds its element anew at each use; a handle is that very element. */
export type ActedOn = Locator | ElementHandle;

/** Runs a script on an element. */
export interface Scripted {
  evaluate<Answer>(script: (element: Element) => Answer): Promise<Answer>;
  evaluateHandle<Answer>(script: (element: Element) => Answer): Promise<JSHandle<Answer>>;
}

interface ClickedPlace {
  element: Pick<ActedOn, 'hover' | 'isEnabled' | 'setChecked'> & Scripted;
  position?: Point;
}

/** What gets the click of a step: its element, or the label that lies over a tick. */
export async function clickedPlace(
  element: ActedOn,
  { action, offset }: Pick<BrowserStep, 'action' | 'offset'>,
  timeout: number,
): Promise<ClickedPlace> {
  if (action !== 'check' && action !== 'uncheck') return { element, position: offset };
  const tick = 'elementHandle' in element ? await element.elementHandle({ timeout }) : element;
  const found = await tick?.evaluateHandle(elementScript(tickLabel));
  const label = (await found?.getProperty('label'))?.asElement();
  return label ? { element: label, position: await found?.evaluate((place) => place.at) } : { element };
}
