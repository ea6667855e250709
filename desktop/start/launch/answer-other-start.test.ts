import { expect, test, vi } from 'vitest';
import { answerOtherStart } from './answer-other-start.ts';
import type { QuitCause } from './decide-launch.ts';
import type { StartAnswer } from './single-instance.ts';

test.each<[QuitCause | undefined, boolean, StartAnswer, number]>([
  [undefined, false, 'here', 1],
  [undefined, true, 'here', 0],
  ['person', false, 'ending', 0],
  ['system', true, 'ending', 0],
  ['update', false, 'here', 0],
])('an app that ends by %s tells another start (background: %s) "%s"', (endedBy, background, answer, shown) => {
  const show = vi.fn();
  expect(answerOtherStart({ background }, { endedBy, show })).toBe(answer);
  expect(show).toHaveBeenCalledTimes(shown);
});
