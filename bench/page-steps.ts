import type { Page } from 'playwright-core';
import { percentile } from './measure.ts';

/** Lets a bench hand the page events in the runtime's place, by `socket.onmessage`. */
export const keepSocket = `WebSocket = class extends WebSocket { constructor(url) { super(url); window.socket = this; } }`;

/** Each step has a frame of its own, and is timed until the page has been laid out again. */
const timeSteps = (step: string) => `(async () => {
  const times = [];
  for (let round = 0; round < 15; round++) {
    let spent = 0;
    for (let n = round * 10; n < round * 10 + 10; n++) {
      await new Promise(requestAnimationFrame);
      const start = performance.now();
      ${step};
      for (let turn = 0; turn < 10; turn++) await null;
      document.body.offsetHeight;
      spent += performance.now() - start;
    }
    times.push(spent / 10);
  }
  return times;
})()`;

/** The median milliseconds of a step, which is a script that knows its number as `n`. */
export async function medianOf(page: Page, step: string): Promise<number> {
  return percentile(await page.evaluate<number[]>(timeSteps(step)), 50);
}
