import { hasBrowser } from '../outside/browser-program.ts';
import type { Services } from '../services.ts';

/**
 * Why agents can't use a browser here now, in their words; nothing when they can. The tools of the browser and `web.fetch` ask it
 * in each turn. It knows nothing of `ot`: what agents do to a browser by that is in `runtime/rpc/browser`.
 */
export function whyNoBrowser(services: Pick<Services, 'outside' | 'clock'>): string | undefined {
  if (!hasBrowser(services)) return 'This PC has no Google Chrome, Microsoft Edge or Chromium for my own browser.';
  return undefined;
}
