import { expect, test, vi } from 'vitest';
import { answerOtherStart } from './answer-other-start.ts';
import type { QuitCause } from './decide-launch.ts';
import type { StartAnswer } from './single-instance.ts';

test.each<[QuitCause | undefined, boolean, StartAnswer, number, string?]>([
  [undefined, false, 'here', 1],
  [undefined, true, 'here', 0],
  [undefined, false, 'elsewhere', 0, ':10'],
  [undefined, true, 'here', 0, ':10'],
  ['person', false, 'ending', 0],
  ['system', true, 'ending', 0],
  ['update', false, 'here', 0],
])(
  'an app that ends by %s tells another start (background: %s) "%s"',
  (endedBy, background, answer, shown, screen = ':0') => {
    const show = vi.fn();
    expect(answerOtherStart({ background, screen }, { endedBy, screen: ':0', show })).toBe(answer);
    expect(show).toHaveBeenCalledTimes(shown);
  },
);
