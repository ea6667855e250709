import type { SpaceKind } from './space.ts';

/** What a new agent of a trade starts with. */
export interface AgentTemplate {
  key: string;
  name: string;
  role: string;
  description: string;
  mode: string;
  skills: string[];
  instructions: string;
  /** Where the agent is placed when no space is chosen. */
  spaceKind?: SpaceKind;
  /** The agent answers to the owner alone, whoever hires it. */
  reportsTo?: 'human';
}
