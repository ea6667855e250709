import { join } from 'node:path';
import { OstrelError } from '../../../../common/errors.ts';
import { slugOf } from '../../../../common/text/slug.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { pathKey } from '../../../../machine/files/path-keys.ts';
import type { GitRunner } from '../runner/git-runner.ts';
import { worktreeLimits } from './worktree-record.ts';

// A part's title comes from a model. What is made of it here holds no sign that git or a path gives a meaning to.

const prefix = 'ot/';

export function partBranch(title: string, splitId: string): string {
  const id = splitId.toLowerCase().replace(/[^a-z0-9]/g, '');
  return `${prefix}${slugOf(`split ${title}`, worktreeLimits.branchSlug)}-${id.slice(-6)}`;
}

export function isSafeBranch(name: string): boolean {
  return /^ot\/[a-z0-9][a-z0-9._-]{0,47}$/.test(name) && !name.includes('..') && !name.endsWith('.lock');
}

export async function freeBranch(git: GitRunner, repo: string, name: string): Promise<string> {
  for (const ending of ['', ...Array.from({ length: 8 }, (_, index) => `-${index + 2}`)]) {
    const candidate = name + ending;
    if (isSafeBranch(candidate) && !(await git.hasBranch(repo, candidate))) return candidate;
  }
  throw new OstrelError('conflict', `The branch ${name} already exists (also with -2 … -9). Pass another branch.`);
}

/** Where all worktrees of parts lie. */
export function worktreesDir(workspace: string): string {
  return join(workspace, '.worktrees');
}

export function worktreePath(workspace: string, repo: string, repoName: string, branch: string): string {
  const hash = sha256Hex(pathKey(repo)).slice(0, 6);
  const folder = `${slugOf(repoName, worktreeLimits.branchSlug) || 'task'}-${hash}`;
  return join(worktreesDir(workspace), folder, branch.slice(prefix.length));
}
