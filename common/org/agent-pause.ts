import type { Agent } from '../records/agent.ts';

type Pause = Exclude<Agent['status'], 'idle'>;

/** What each says who tells of an agent that begins nothing. */
interface PauseWords {
  /** How it is, in lists of the team. */
  label: string;
  /** What ends the wait of a line for it. */
  lineWaits: string;
  /** A voice that has just promised the agent's work. `person` can let it go on. */
  promised(person: string): string;
  /** The agent's own voice. */
  ownVoice(person: string): string;
  /** Why a schedule of it was left out. */
  schedule: string;
  /** To itself, whose work was still ending. */
  splits: string;
}

const pauses: { [Status in Pause]: (agent: Agent) => PauseWords } = {
  paused: ({ name }) => ({
    label: 'Paused',
    lineWaits: 'answers when resumed',
    promised: (person) => `${name} is paused, and begins once ${person} resumes ${name}.`,
    ownVoice: (person) => `My work is paused right now; nothing I pass on runs until ${person} resumes me.`,
    schedule: 'Its agent is paused',
    splits: `${name} was paused, so it does not split now.`,
  }),
};

/** Nothing while the agent works. */
export function pauseOf(agent: Agent): PauseWords | undefined {
  return agent.status === 'idle' ? undefined : pauses[agent.status](agent);
}
