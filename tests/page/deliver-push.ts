import type { Page } from 'playwright-core';

/** Gives the page's service worker pushes, as its browser would when they arrive. */
export async function pushesInto(page: Page): Promise<(data: string) => Promise<unknown>> {
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  const devTools = await page.context().newCDPSession(page);
  const registrationId = await new Promise<string>((resolve) => {
    devTools.on(
      'ServiceWorker.workerRegistrationUpdated',
      ({ registrations: [one] }) => one && resolve(one.registrationId),
    );
    void devTools.send('ServiceWorker.enable');
  });
  const { origin } = new URL(page.url());
  return (data) => devTools.send('ServiceWorker.deliverPushMessage', { origin, registrationId, data });
}
