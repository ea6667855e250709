import { throwUnavailable } from '../../common/errors.ts';
import type { Clock } from '../../common/time/clock.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { type BrowserProgram, findBrowser } from '../../machine/processes/find-browser.ts';
import type { Outside } from './outside.ts';

interface Needs {
  outside: Outside;
  clock: Clock;
}

/** What the last look found, by environment. */
const looks = new WeakMap<object, { at: number; found?: BrowserProgram }>();

/** Whether this PC has a browser for agents. Each tool asks in each turn, so one that comes or goes is noticed within a minute. */
export function hasBrowser(services: Needs): boolean {
  const last = looks.get(services.outside.env);
  const age = last ? services.clock.now() - last.at : -1;
  const isFresh = age >= 0 && age < minuteMs;
  return (isFresh ? last?.found : look(services)) !== undefined;
}

export function requireBrowser(services: Needs): BrowserProgram {
  return (
    look(services) ??
    throwUnavailable(
      'No Google Chrome or Microsoft Edge installation was found. Install one of them so agents can use their own browser.',
    )
  );
}

function look({ outside, clock }: Needs): BrowserProgram | undefined {
  const found = findBrowser(outside.env);
  looks.set(outside.env, { at: clock.now(), found });
  return found;
}
