import { expect, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { hasBrowser, requireBrowser } from '../../outside/browser-program.ts';
import { outsideOf } from '../../outside/outside.ts';

test('the disk is searched for a browser once a minute, and whenever one is to start', () => {
  const clock = new ManualClock();
  let searched = false;
  const env = {
    get PATH() {
      searched = true;
      return '/nowhere';
    },
  };
  const services = { clock, outside: outsideOf(env, '/nowhere') };
  const searches = (ask: (given: typeof services) => unknown) => {
    searched = false;
    try {
      ask(services);
    } catch {
      // This machine may have none.
    }
    return searched;
  };
  expect([searches(hasBrowser), searches(hasBrowser), searches(requireBrowser)]).toEqual([true, false, true]);
  clock.advance(minuteMs - 1);
  expect(searches(hasBrowser)).toBe(false);
  clock.advance(1);
  expect(searches(hasBrowser)).toBe(true);
});
