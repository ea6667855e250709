export const modeCategories = [
  'chat',
  'manager-planner',
  'personal-assistant',
  'video-animation',
  'frontend-ui',
  'computer-use',
  'research',
  'writing',
  'social-media',
  'business-workflows',
  'coding',
] as const;
export const modeWorkspaces = ['video', 'web', 'computer', 'browser', 'docs'] as const;
export type ModeWorkspace = (typeof modeWorkspaces)[number];
export const minTiers = ['any', 'strong', 'frontier'] as const;
export const qualifiedTiers = ['strong', 'frontier'] as const;

export const generalModeKey = 'general';

/** A way of working: a prompt section, the tools and skills it offers, and what model routing needs to know. */
export interface ModeFields {
  key: string;
  name: string;
  description: string;
  skills: string[];
  /** Patterns: "*" is all, a leading "!" excludes. */
  tools: string[];
  /** One of `modeCategories` in the company's own modes; a shipped mode may name any. */
  category: string;
  /** The side workspace it opens. */
  workspace?: ModeWorkspace;
  /** How results are checked. */
  verifier?: string;
  minTier?: (typeof minTiers)[number];
  /** The tier that qualifies without checking. */
  qualifiedTier?: (typeof qualifiedTiers)[number];
  instructions: string;
}

export interface Mode extends ModeFields {
  source: 'builtin' | 'user';
  /** A mode of the company that stands in place of a shipped one. */
  overrides?: true;
}

/** With its own file, if it has one. */
export interface ListedMode extends Mode {
  /** Its name in the folder of the company's modes. */
  file?: string;
  /** Why the file cannot be used. */
  problem?: string;
}

export function isModeKey(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,63}$/.test(value);
}
