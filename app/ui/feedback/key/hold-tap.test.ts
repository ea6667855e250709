import { expect, test, vi } from 'vitest';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { HoldTap } from './hold-tap.ts';

test.each([
  ['down up', 'press tap:pointer'],
  ['down wait up', 'press holdStart holdEnd'],
  ['down wait cancel', 'press holdStart holdCancel'],
  ['down cancel wait', 'press'],
  ['key', 'tap:key'],
  ['down down key wait up up', 'press holdStart holdEnd'],
  ['never down wait up', 'press tap:pointer'],
])('%s is %s', (steps, expected) => {
  useFakeTimers();
  const heard: string[] = [];
  const note = (name: string) => (by?: string) => void heard.push(by ? `${name}:${by}` : name);
  const events = {
    press: note('press'),
    tap: note('tap'),
    holdStart: note('holdStart'),
    holdEnd: note('holdEnd'),
    holdCancel: note('holdCancel'),
  };
  const key = new HoldTap(events, () => !steps.startsWith('never'));
  for (const step of steps.replace('never ', '').split(' ')) {
    if (step === 'wait') vi.advanceTimersByTime(300);
    else key[step as 'down' | 'up' | 'cancel' | 'key']();
  }
  expect(heard.join(' ')).toBe(expected);
});
