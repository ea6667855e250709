import type { JSHandle, Page } from 'playwright-core';
import { guardPress, type PressGuard } from '../../../common/in-page/guard-press.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';

/**
 * The driver goes on waiting for a button, and typing, after nobody wants it any more. So the page takes no press and no key
 * from the stop on, until the driver is through.
 */
export async function untilStopped(
  page: Page,
  signal: AbortSignal | undefined,
  act: () => Promise<void>,
): Promise<void> {
  const guards: Promise<JSHandle<PressGuard> | undefined>[] = [];
  const shut = () => {
    // It never says this of what it shows.
    const script = pageScript(guardPress, () => null, { name: 'stopped' });
    for (const frame of page.frames()) guards.push(frame.evaluateHandle<PressGuard>(script).catch(() => undefined));
  };
  signal?.addEventListener('abort', shut, { once: true });
  try {
    await act();
    signal?.throwIfAborted();
  } finally {
    signal?.removeEventListener('abort', shut);
    for (const guard of await Promise.all(guards)) void guard?.evaluate((one) => one.end()).catch(() => {});
  }
}
