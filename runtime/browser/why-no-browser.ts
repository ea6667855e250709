import { throwUnavailable } from '../../common/errors.ts';
import { hasBrowser } from '../outside/browser-program.ts';
import type { Services } from '../services.ts';

type Needs = Pick<Services, 'outside' | 'clock'>;

/**
 * Why agents can't use a browser here now, in their words; nothing when they can. The tools of the browser and `web.fetch` ask it
 * in each turn, and so does what opens pages for them by `ot`.
 */
export function whyNoBrowser(services: Needs): string | undefined {
  if (!hasBrowser(services)) return 'This PC has no Google Chrome, Microsoft Edge or Chromium for my own browser.';
  return undefined;
}

/** Before an agent or a script opens a page by `ot`. People may all the same. */
export function checkAgentsBrowser({ services, isAgent }: { services: Needs; isAgent: boolean }): void {
  const why = isAgent ? whyNoBrowser(services) : undefined;
  if (why) throwUnavailable(why);
}
