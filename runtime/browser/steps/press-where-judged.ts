import type { ElementHandle, Locator } from 'playwright-core';
import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { answerWithin } from './answer-within.ts';

interface Press {
  /** What the person agreed to; nothing when nobody had to be asked. */
  judge(): Promise<AgreedFacts | undefined>;
  /** Once it is the step's turn on the page. */
  take(press: () => Promise<void>, agreed?: AgreedFacts): Promise<void>;
  act(element: ElementHandle): Promise<void>;
  timeoutMs: number;
}

const movedText = 'Another page came into the tab during this step, so it may have run. I look before I repeat it.';

class Moved extends Error {}

/**
 * A press that was found harmless goes to the page in which it was judged. Where another one has come, or the button was
 * drawn anew, it is judged again.
 */
export async function pressWhereJudged(target: Locator, { judge, take, act, timeoutMs }: Press): Promise<void> {
  const latest = performance.now() + timeoutMs;
  for (;;) {
    const judged = await target.elementHandle({ timeout: timeoutMs });
    const agreed = await judge();
    const press = async () => {
      const element = await target.elementHandle({ timeout: timeoutMs });
      if (!judged || !element || !(await answerWithin(timeoutMs, isBeside(element, judged)))) throw new Moved();
      await act(element);
    };
    try {
      return await take(press, agreed);
    } catch (error) {
      const isAnew = error instanceof Moved || /not attached to the dom/i.test(errorText(error));
      if (!agreed && isAnew && performance.now() < latest) continue;
      if (/context was destroyed/i.test(errorText(error)))
        throw new OstrelError('unknown_effect', movedText, { cause: error });
      throw error;
    }
  }
}

/** Elements of two documents can't meet in one script. */
function isBeside(element: ElementHandle, other: ElementHandle): Promise<boolean> {
  return element.evaluate((one, another) => one.ownerDocument === another.ownerDocument, other).catch(() => false);
}
