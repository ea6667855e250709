import type { MainSkillProblem, SkillInfo } from './skill.ts';

export const humanTextMax = 4000;

export type SystemFileProblem =
  'missing' | 'empty' | 'too-large' | 'not-text' | 'unreadable' | 'unwritable' | 'no-folder';

/** What is wrong with an agent's SYSTEM.md, in words for the person. */
export interface SystemFileNotice {
  problem: SystemFileProblem;
  text: string;
  at: number;
}

/** The folder where an agent's turns start. `problem` and `text` say why it cannot serve now. */
export interface HomeState {
  path: string;
  inWorkspace: boolean;
  problem?: 'missing' | 'refused';
  text?: string;
}

/** Paths are for the person on this PC only; for others they are absent or empty. */
export interface AgentFolderInfo {
  agentId: string;
  folder?: string;
  home?: HomeState;
  /** SYSTEM.md can be read and used now. */
  inUse: boolean;
  notice?: SystemFileNotice;
  human?: string;
  mainSkills: SkillInfo[];
  skillProblems?: MainSkillProblem[];
}
