import { throwUnavailable } from '../../../common/errors.ts';
import { type BrowserProgram, findBrowser } from '../../../machine/processes/find-browser.ts';
import type { Services } from '../../services.ts';

/** Whether agents can browse on this PC. */
export function hasBrowser({ outside }: Pick<Services, 'outside'>): boolean {
  return findBrowser(outside.env) !== undefined;
}

export function requireBrowser({ outside }: Pick<Services, 'outside'>): BrowserProgram {
  return (
    findBrowser(outside.env) ??
    throwUnavailable(
      'No Google Chrome or Microsoft Edge installation was found. Install one of them so agents can use their own browser.',
    )
  );
}
