import type { SplitWorktrees } from '../../split-worktrees.ts';
import { finishWorktree } from './close-worktree.ts';
import { mergeWorktree } from './merge-worktree.ts';
import { canIsolate, openWorktree } from './open-worktree.ts';
import { sweepWorktrees } from './sweep-worktrees.ts';

export const splitWorktrees: SplitWorktrees = {
  canIsolate,
  open: openWorktree,
  finish: finishWorktree,
  merge: mergeWorktree,
  sweep: sweepWorktrees,
};
