import { expect, test } from 'vitest';
import { secondMs } from '../../../common/time/durations.ts';
import { equalFailures } from './brakes.ts';

test.each([
  ['fails at once', 0, 5],
  ['waits for two seconds', 2, 20],
  ['waits for a minute', 60, 120],
])('a command that %s ends the turn, also one of an engine without a limit of steps', (_, seconds, most) => {
  let now = 0;
  const brake = equalFailures({ now: () => now });
  let calls = 0;
  const again = () => {
    const callId = String(++calls);
    brake({ type: 'tool_start', callId, name: 'Bash', own: true, args: { command: 'sleep; test' } }, 0);
    now += seconds * secondMs;
    return brake({ type: 'tool_end', callId, ok: false, exitCode: 1 }, 0);
  };
  while (calls < 1000 && !again());
  expect(calls).toBe(most);
});
