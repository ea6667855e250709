import type { ElementHandle, JSHandle, Locator } from 'playwright-core';
import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { clickedPage, type TargetedStep } from '../reading/read-element.ts';

interface Press {
  step: TargetedStep;
  /** What the person agreed to; nothing when nobody had to be asked. */
  judge(): Promise<AgreedFacts | undefined>;
  /** Once it is the step's turn on the page. */
  take(press: () => Promise<void>, agreed?: AgreedFacts): Promise<void>;
  act(element: ElementHandle): Promise<void>;
  timeoutMs: number;
}

const movedText = 'Another page came into the tab during this step, so it may have run. I look before I repeat it.';

const unjudgedText = 'Other pages kept coming to where this step goes, so nothing was done. I look again.';

class Moved extends Error {}

/**
 * A press that was found harmless goes to the page in which it was judged, be it that of a frame. Where another one has
 * come, or the button was drawn anew, it is judged again.
 */
export async function pressWhereJudged(target: Locator, { step, judge, take, act, timeoutMs }: Press): Promise<void> {
  const latest = performance.now() + timeoutMs;
  const look = async () => {
    const element = await target.elementHandle({ timeout: timeoutMs });
    // A page that is just going has none.
    const page = element && (await clickedPage(element, step, timeoutMs).catch(() => undefined));
    return { element, page };
  };
  for (;;) {
    const judged = await look();
    const agreed = await judge();
    const press = async () => {
      const { element, page } = await look();
      if (!element || !(await answerWithin(timeoutMs, isSame(page, judged.page)))) throw new Moved(unjudgedText);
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

/** What belongs to two pages can't meet in one script. */
async function isSame(page?: JSHandle<Document> | null, other?: JSHandle<Document> | null): Promise<boolean> {
  if (!page || !other) return false;
  return page.evaluate((one, another) => one === another, other).catch(() => false);
}
