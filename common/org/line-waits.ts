import type { Agent } from '../records/agent.ts';
import type { StatusType } from '../records/message.ts';
import { countOf } from '../text/cut-text.ts';
import { pauseOf } from './agent-pause.ts';

/** The type of the status line that says that an agent cannot answer yet. */
export const heldStatus = 'work_held' satisfies StatusType;

/** What is known of a wait: the name of what it is about, how many it is about, and what the router has said. */
interface WaitFacts {
  name?: string;
  count?: number;
  why?: string;
  /** The PC that takes over, without a name for this one. */
  next?: { name?: string; minutes: number };
}

interface LineWait {
  why(facts: WaitFacts): string;
  /** What ends it. */
  end: string | ((facts: WaitFacts) => string);
}

/**
 * Every reason for which a person's line waits for an agent that isn't paused. The chat's words come from here, so a new one
 * needs its words and its end.
 */
const lineWaits = {
  stopped: { why: () => 'All agent work is stopped', end: 'answers once it is resumed' },
  elsewhere: { why: ({ name }) => `Busy with ${name}`, end: 'answers as soon as it can' },
  /** It has the line already. */
  heard: { why: ({ name }) => `Has read it, busy with ${name}`, end: 'answers as soon as it can' },
  crowded: { why: ({ count }) => `Waits: ${count} agents are at work`, end: 'answers when one is done' },
  /** The agent works on another of the person's PCs, which is off, asleep or cut off. */
  pcAway: {
    why: ({ name }) => `On ${name}, which cannot be reached`,
    end({ next }) {
      if (!next) return 'goes on once it is back';
      const when = next.minutes > 0 ? `in ${countOf(next.minutes, 'minute')}` : 'in a moment';
      return `goes on ${next.name ? `at ${next.name}` : 'here'} ${when}`;
    },
  },
  /** On a member's PC. */
  companyAway: { why: () => "The company's PC cannot be reached right now", end: 'sent once it is on' },
  offline: { why: ({ name }) => `${name} cannot be reached`, end: 'answers when the network is back' },
  notRunning: { why: ({ name }) => `${name} is not running`, end: 'answers once it is started' },
  resting: { why: () => 'The model is slow or busy', end: 'tries again by itself' },
  keyRefused: { why: ({ name }) => `${name} has no working API key`, end: 'answers once a new one is entered' },
  signIn: { why: ({ name }) => `${name} needs a sign-in`, end: 'answers once you have signed in' },
  switchedOff: { why: ({ name }) => `${name} is switched off`, end: 'answers once it is switched on' },
  noCredit: { why: ({ name }) => `The credit of ${name} is used up`, end: 'tried again when you write' },
  atCap: { why: ({ name }) => `${name} is at its spending limit`, end: 'tried again when you write' },
  paid: {
    why: () => 'Only paid use could run this, and paid use is off (Settings › Models)',
    end: 'answers when that changes',
  },
  chosen: { why: ({ why = '' }) => withoutStop(why), end: 'answers when it can run, or you let another' },
  noModel: { why: ({ why = '' }) => withoutStop(why), end: 'answers when a model can run it' },
} satisfies Record<string, LineWait>;

export type WaitCause = keyof typeof lineWaits;

/** Of these the runtime alone knows; the page sees the others itself. */
export type HeldCause = Exclude<WaitCause, 'stopped' | 'elsewhere' | 'heard' | 'pcAway' | 'companyAway'>;

export function waitReason(cause: WaitCause, facts: WaitFacts = {}): string {
  return lineWaits[cause].why(facts);
}

/** "Paused · answers when resumed"; nothing while the agent works. */
export function pauseText(agent: Agent): string | undefined {
  const pause = pauseOf(agent);
  return pause && `${pause.label} · ${pause.lineWaits}`;
}

/** "On laptop, which cannot be reached · goes on once it is back" */
export function waitText(cause: WaitCause, facts: WaitFacts = {}): string {
  const { end }: LineWait = lineWaits[cause];
  return `${waitReason(cause, facts)} · ${typeof end === 'string' ? end : end(facts)}`;
}

function withoutStop(text: string): string {
  return text.replace(/\.$/, '');
}
