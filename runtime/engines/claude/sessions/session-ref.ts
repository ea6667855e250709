import { basename } from 'node:path';
import type { Environment } from '../../../outside/addresses.ts';

// A ref is the id of a session in the account's home, the path of a transcript that the runtime wrote, or
// "project:" and the id of a transcript that it wrote into one fixed project folder of the home.

export const projectPrefix = 'project:';
export const projectFolder = 'tamsel-rebuilt';

export type Tier = 'path' | 'project';

export interface ResumeTarget {
  /** What "--resume" gets. */
  resume: string;
  env?: Environment;
  /** The id that a fork of that session takes. */
  fork?: string;
}

export function tierOf(ref: string): Tier | undefined {
  if (ref.startsWith(projectPrefix)) return 'project';
  return ref.endsWith('.jsonl') ? 'path' : undefined;
}

export function sessionIdOf(ref: string): string {
  return tierOf(ref) === 'project' ? ref.slice(projectPrefix.length) : basename(ref, '.jsonl');
}

/** Only such an id is made into a file's name. */
export function isSessionId(id: string): boolean {
  return /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(id);
}

export function resumeTarget(ref: string): ResumeTarget {
  if (tierOf(ref) !== 'project') return { resume: ref };
  return { resume: sessionIdOf(ref), env: { CLAUDE_CODE_PROJECT_DIR_NAME: projectFolder } };
}

/** The ref to store after a turn. A path gives way only to a session of its own in which Claude Code went on. */
export function nextRef(ref: string | undefined, sessionId: string, turn: { ok: boolean; grew: boolean }): string {
  const tier = ref && tierOf(ref);
  if (tier === 'project') return projectPrefix + sessionId;
  return ref && tier === 'path' && (turn.grew || !turn.ok || sessionId === sessionIdOf(ref)) ? ref : sessionId;
}
