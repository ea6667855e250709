import type { BrowserContext } from 'playwright-core';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';

const answerMs = 1000;
const forbid = `if (self.ServiceWorkerContainer) ServiceWorkerContainer.prototype.register = async () => {
  throw new DOMException('Service workers are off.', 'SecurityError');
}`;

/** From now on pages can leave no worker in the browser, and those that are there go. */
export async function forbidWorkers(context: BrowserContext): Promise<void> {
  await context.addInitScript(forbid);
  const frames = context.pages().flatMap((page) => page.frames());
  await waitAtMost(answerMs, Promise.allSettled(frames.map((frame) => frame.evaluate(forbid))));
  const page = context.pages()[0] ?? (await context.newPage());
  const devtools = await context.newCDPSession(page);
  const gone = new Promise<void>((resolve) => {
    devtools.on('ServiceWorker.workerRegistrationUpdated', async ({ registrations }) => {
      const left = registrations.filter(({ isDeleted }) => !isDeleted);
      await Promise.allSettled(left.map(({ scopeURL }) => devtools.send('ServiceWorker.unregister', { scopeURL })));
      resolve();
    });
  });
  await devtools.send('ServiceWorker.enable');
  await waitAtMost(answerMs, gone);
  await devtools.detach();
}
