import { expect, test } from 'vitest';
import { type CallKind, playCall } from './play-call.test-support.ts';
import { randomScript, type Step } from './random-script.test-support.ts';

const calls = Number(process.env.RANDOM_CALLS ?? 150);

/** Without each step that the fault doesn't need. */
async function shortest(steps: Step[], kind: CallKind, fault: string): Promise<Step[]> {
  for (const step of steps) {
    const fewer = steps.filter((other) => other !== step);
    if ((await playCall(fewer, kind)).includes(fault)) return shortest(fewer, kind, fault);
  }
  return steps;
}

test.each<CallKind>([
  { voice: 'realtime', floor: false },
  { voice: 'realtime', floor: true },
  { voice: 'free', floor: false },
  { voice: 'free', floor: true },
])(
  'random calls keep the rules: %o',
  async (kind) => {
    const found = new Map<string, number[]>();
    for (let seed = 1; seed <= calls; seed++) {
      for (const fault of await playCall(randomScript(seed), kind))
        found.set(fault, [...(found.get(fault) ?? []), seed]);
    }
    const told = [];
    for (const [fault, seeds] of found) {
      const lines: string[] = [];
      await playCall(await shortest(randomScript(seeds[0] ?? 0), kind, fault), kind, (line) => lines.push(line));
      told.push(`${fault}: ${seeds.length} of ${calls} calls, as in ${seeds[0]}\n${lines.join('\n')}`);
    }
    expect(told.join('\n\n')).toBe('');
  },
  600_000,
);
