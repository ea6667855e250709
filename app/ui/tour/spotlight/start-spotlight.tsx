import { render } from 'preact';
import type { SpotlightStep } from './spotlight-steps.ts';
import { presentSteps, sendButton } from './spotlight-steps.ts';
import { SpotlightTour } from './spotlight-tour.tsx';

const composerWaitMs = 4000;

let host: HTMLElement | undefined;

/** A short walk over the controls that are on the screen. One runs at a time. */
export async function startSpotlight(): Promise<void> {
  if (host) return;
  const own = (host = document.body.appendChild(document.createElement('div')));
  const end = () => {
    render(null, own);
    own.remove();
    host = undefined;
  };
  const steps = await waitForComposer();
  if (steps.length > 0) render(<SpotlightTour steps={steps} onEnd={end} />, own);
  else end();
}

async function waitForComposer(): Promise<SpotlightStep[]> {
  const frame = () => new Promise(requestAnimationFrame);
  const until = performance.now() + composerWaitMs;
  while (!document.querySelector(sendButton) && performance.now() < until) await frame();
  await frame();
  await frame();
  return presentSteps();
}
