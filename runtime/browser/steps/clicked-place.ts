import type { Locator } from 'playwright-core';
import { elementScript } from '../../../common/in-page/page-script.ts';
import { tickLabel } from '../../../common/in-page/tick-label.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { BrowserStep } from './browser-step.ts';

interface ClickedPlace {
  element: Pick<Locator, 'hover' | 'setChecked'> & {
    evaluate<Answer>(script: (element: Element) => Answer): Promise<Answer>;
  };
  position?: Point;
}

/** What gets the click of a step: its element, or the label that lies over a tick. */
export async function clickedPlace(
  element: Locator,
  { action, offset }: Pick<BrowserStep, 'action' | 'offset'>,
  timeout: number,
): Promise<ClickedPlace> {
  if (action !== 'check' && action !== 'uncheck') return { element, position: offset };
  const tick = await element.elementHandle({ timeout });
  const found = await tick?.evaluateHandle(elementScript(tickLabel));
  const label = (await found?.getProperty('label'))?.asElement();
  return label ? { element: label, position: await found?.evaluate((place) => place.at) } : { element };
}
