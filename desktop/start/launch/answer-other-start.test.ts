import { expect, test } from 'vitest';
import { answerOtherStart } from './answer-other-start.ts';
import type { QuitCause } from './decide-launch.ts';

test.each<[QuitCause | undefined, boolean, string[]]>([
  [undefined, false, ['show']],
  [undefined, true, []],
  ['person', false, ['start again']],
  ['update', false, []],
])('an app that ends by %s answers another start (background: %s) with %j', (endedBy, background, expected) => {
  const done: string[] = [];
  const show = () => void done.push('show');
  answerOtherStart({ background }, { endedBy, show, startAgain: () => void done.push('start again') });
  expect(done).toEqual(expected);
});
