import { expect, test } from 'vitest';
import { secondMs } from '../../../common/time/durations.ts';
import { EqualFailures } from './engine-events.ts';

test.each([
  ['fails at once', 0, 5],
  ['waits for two seconds', 2, 20],
  ['waits for a minute', 60, 120],
])('a command that %s ends the turn, also one of an engine without a limit of steps', (_, seconds, most) => {
  let now = 0;
  const failures = new EqualFailures({ now: () => now });
  let calls = 0;
  const again = () => {
    const callId = String(++calls);
    failures.started({ type: 'tool_start', callId, name: 'Bash', own: true, args: { command: 'sleep; test' } });
    now += seconds * secondMs;
    return failures.ended({ type: 'tool_end', callId, ok: false, exitCode: 1 });
  };
  while (calls < 1000 && !again());
  expect(calls).toBe(most);
});
