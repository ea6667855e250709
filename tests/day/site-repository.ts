import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Responder } from '../../fakes/model-server/steps.ts';

const person = ['-c', 'user.name=Anna', '-c', 'user.email=anna@studio.example'];

/** A git repository with one commit. */
export function siteRepository(folder: string) {
  const git = (...args: string[]) =>
    execFileSync('git', [...person, '-C', folder, ...args], { encoding: 'utf8' }).trim();
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'index.txt'), 'Welcome\n');
  git('init', '-q', '-b', 'main');
  git('add', '-A');
  git('commit', '-q', '-m', 'Start');
  return { folder, files: () => git('ls-files').split('\n') };
}

/** A part of split work writes a file into the worktree that its prompt names. */
export function writeInWorktree(name: string, content: string): Responder {
  return ({ input }) => {
    const [, worktree = ''] = /my own git worktree (\S+)/.exec(input) ?? [];
    return { tool: 'files.write', args: { path: join(worktree, name), content } };
  };
}
