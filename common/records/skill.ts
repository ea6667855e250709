import { slugOf } from '../text/slug.ts';

/** In each skill's folder. */
export const skillFileName = 'SKILL.md';

/** One copy of a skill, as the registry lists it. */
export interface SkillInfo {
  id: string;
  name: string;
  description: string;
  source: 'agent' | 'user' | 'builtin';
  readOnly: boolean;
  ownerAgentId?: string;
  /** The skill's folder. */
  path: string;
  modes: string[];
  updatedAt: number;
  /** It lies in its agent's folder. */
  main?: true;
  always?: true;
}

/** Why a folder under an agent's `skills/` is not among its main skills. */
export interface MainSkillProblem {
  folder: string;
  problem: string;
}

export interface OpenedSkill {
  info: SkillInfo;
  /** Without the front matter. */
  body: string;
}

export function isSkillKey(text: string): boolean {
  return /^[a-z0-9][a-z0-9-]{0,63}$/.test(text);
}

/** Any text as a candidate for a key; empty when nothing of it can stay. */
export function skillSlug(text: string): string {
  return slugOf(text.replaceAll('ß', 'ss'), 64);
}
