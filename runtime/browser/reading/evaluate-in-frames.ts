import type { Frame, Page } from 'playwright-core';
import { answerWithin } from '../steps/answer-within.ts';

const answerMs = 1500;

/** What the frames of a page answer in time, together. One that fails or hangs is left out. */
export async function evaluateInFrames<Answer>(page: Page, script: string): Promise<Answer[]> {
  return (await askFrames<Answer>(page, script)).map(({ answer }) => answer);
}

/** The same, with the frame that each answer is from. */
export async function askFrames<Answer>(page: Page, script: string): Promise<{ frame: Frame; answer: Answer }[]> {
  const answers: { frame: Frame; answer: Answer }[] = [];
  const asked = page.frames().map((frame) =>
    frame.evaluate<Answer>(script).then(
      (answer) => answers.push({ frame, answer }),
      () => {},
    ),
  );
  await answerWithin(answerMs, Promise.all(asked)).catch(() => {});
  return [...answers];
}
