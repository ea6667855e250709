import { setTimeout as sleep } from 'node:timers/promises';
import type { Frame, Page } from 'playwright-core';
import { errorText } from '../../../common/errors.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';

const lookMs = 500;
const answerMs = 3000;

/**
 * Goes to another page. False when the one that stands there does not let go: it hangs, or asks without end, and the
 * browser waits for it within its own site.
 */
export async function leavePage(page: Page, go: Promise<unknown>, floods: () => boolean): Promise<boolean> {
  let isOver = false;
  const end = () => (isOver = true);
  const onMove = (frame: Frame) => frame === page.mainFrame() && end();
  page.on('framenavigated', onMove);
  const went = go.finally(end).then(() => true);
  const isHeld = async (): Promise<boolean> => {
    while (!isOver) {
      await sleep(lookMs);
      if (!isOver && (floods() || !(await answers(page))) && !isOver) return false;
    }
    return went;
  };
  return Promise.race([went, isHeld()]).finally(() => page.off('framenavigated', onMove));
}

function answers(page: Page): Promise<boolean> {
  return answerWithin(answerMs, page.evaluate('true')).then(
    () => true,
    (error: unknown) => !/Timeout/.test(errorText(error)),
  );
}
