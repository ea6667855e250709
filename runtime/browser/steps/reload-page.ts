import type { Page } from 'playwright-core';
import { OstrelError } from '../../../common/errors.ts';

const sendsAgain =
  'This page is the answer to a form, and loading it again would send the form again. Open its address instead.';

/** Chromium asks nobody before it sends a form a second time, and an order with it. */
export async function reloadPage(page: Page, options: Parameters<Page['reload']>[0]): Promise<void> {
  // The driver's own routes would wait for a page that hangs, as the detaching below does.
  const devtools = await page.context().newCDPSession(page);
  let held = false;
  try {
    const { targetInfo } = await devtools.send('Target.getTargetInfo');
    devtools.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
      const sends = frameId === targetInfo.targetId && request.method !== 'GET';
      held ||= sends;
      const answer = sends
        ? devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : devtools.send('Fetch.continueRequest', { requestId });
      answer.catch(() => {});
    });
    await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
    await page.reload(options);
  } catch (error) {
    throw held ? new OstrelError('conflict', sendsAgain) : error;
  } finally {
    devtools.detach().catch(() => {});
  }
}
