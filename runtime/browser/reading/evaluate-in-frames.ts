import type { Page } from 'playwright-core';
import { answerWithin } from '../steps/answer-within.ts';

const answerMs = 1500;

/** What the frames of a page answer in time, together. One that fails or hangs is left out. */
export async function evaluateInFrames<Answer>(page: Page, script: string): Promise<Answer[]> {
  const answers: Answer[] = [];
  const asked = page.frames().map((frame) =>
    frame.evaluate<Answer>(script).then(
      (answer) => answers.push(answer),
      () => {},
    ),
  );
  await answerWithin(answerMs, Promise.all(asked)).catch(() => {});
  return [...answers];
}
