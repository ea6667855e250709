import { OstrelError } from '../errors.ts';
import type { Agent } from '../records/agent.ts';

// Pausing an agent: what may be set, and what is said of one that is paused, wherever that is more than a group's heading.

/** The status that somebody sets. */
export function checkAgentStatus(value: unknown): Agent['status'] {
  if (value === 'paused' || value === 'idle') return value;
  throw new OstrelError('bad_request', "Only 'paused' (Pause) or 'idle' (Resume) can be set here.", {
    details: { param: 'patch.status' },
  });
}

/** How the agent is, in lists of the team. */
export const pausedLabel = 'Paused';

/** Of a line that waits for the agent: "Paused · answers when resumed". */
export const pausedLine = { why: () => pausedLabel, end: 'answers when resumed' };

/** For a voice that has just promised the agent's work. */
export function pausedInCall(name: string, person: string): string {
  return `${name} is paused, and begins once ${person} resumes ${name}.`;
}

/** For the agent's own voice. */
export function ownPauseInCall(person: string): string {
  return `My work is paused right now; nothing I pass on runs until ${person} resumes me.`;
}

/** Of a schedule that was due meanwhile. */
export const pausedOwner = 'Its agent is paused';

/** To the agent itself, whose work was still ending. */
export function noSplitWhilePaused(name: string): string {
  return `${name} was paused, so it does not split now.`;
}
