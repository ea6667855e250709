import type { Page } from 'playwright-core';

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
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, answerMs);
  });
  await Promise.race([Promise.all(asked), late]);
  clearTimeout(timer);
  return [...answers];
}
