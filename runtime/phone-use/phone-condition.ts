import { secondMs } from '../../common/time/durations.ts';
import type { WaitCondition } from '../tools/waits/wait-condition.ts';
import { blockingNote, type PhoneDriver, type PhoneState, type PhoneTree, type StepOptions } from './phone-records.ts';

export const phoneConditions = ['unlocked', 'app', 'text', 'gone'] as const;

interface PhoneWait {
  for: (typeof phoneConditions)[number];
  value?: string;
  serial?: string;
  options: StepOptions;
  /** Hears of each look, and ends the wait by a yes. */
  onState?(state: PhoneState): boolean;
}

/** Watches a phone until something is so. What it sees there is not told: a person may be at the phone. */
export function phoneCondition(phones: PhoneDriver, wait: PhoneWait): WaitCondition {
  const value = (wait.value ?? '').trim().toLowerCase();
  const isOnScreen = wait.for === 'text' || wait.for === 'gone';
  let { serial } = wait;
  return {
    everyMs: isOnScreen ? 1 * secondMs : 700,
    async check(signal) {
      const options = { ...wait.options, signal, passive: true };
      const state = await phones.state(serial, options, wait.for === 'unlocked');
      signal.throwIfAborted();
      serial = state.serial;
      if (wait.onState?.(state)) return '';
      if (blockingNote(state)) return undefined;
      if (wait.for === 'unlocked') return '';
      const { front } = state;
      if (!front) return undefined;
      if (wait.for === 'app') {
        return [front.pkg, front.title].some((name) => name?.toLowerCase() === value) ? '' : undefined;
      }
      const tree = await phones.uiTree(serial, options);
      // It may have changed between the two looks.
      if (tree.nodes[0]?.pkg !== front.pkg) return undefined;
      const isThere = shows(tree, value);
      return (wait.for === 'text' ? isThere : !isThere && !tree.truncated) ? '' : undefined;
    },
  };
}

function shows({ nodes }: PhoneTree, value: string): boolean {
  return nodes.some(
    ({ text, desc, password }) => !password && [text, desc].some((words) => words?.toLowerCase().includes(value)),
  );
}
