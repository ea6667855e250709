// A command that only looks, copies, moves and makes folders does what the tools for files do, and needs no more than they.
import { lstatSync, statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import type { Services } from '../../../services.ts';
import type { Need } from '../../tool-definition.ts';
import { shellDialect } from '../analysis/analyse-command.ts';
import { fileSteps } from './file-steps.ts';

/** Variables, tests and links that are followed show more than the steps tell. */
const isMore = /[$`]|(?:^|[\s;&|(])(?:test|\[|for)\s|\s["'\\]*-["'\\\w]*L/;
/** A step may run though one before it failed or was left out. */
const isLoose = /[;|\n!]|\(\s*\)|(?<!&)&(?!&)/;

/** What such a command touches; nothing for any other, nor where something that was there goes. */
export function fileNeeds({ outside }: Pick<Services, 'outside'>, command: string, cwd: string): Need[] | undefined {
  if (shellDialect(process.platform) !== 'sh' || isMore.test(command)) return undefined;
  const { home, env } = outside;
  const steps = attempt(() => fileSteps(command, { platform: process.platform, cwd, home, env }));
  if (!steps?.length) return undefined;
  const isChained = !isLoose.test(command);
  const made = new Set<string>();
  /** Where those went that the steps before have moved away. */
  const moved = new Map<string, string>();
  const isThere = (to: string, from: string) => {
    if (made.has(to)) return true;
    const isGone = moved.has(to) && (isChained || moved.get(to) === from);
    return !isGone && attempt(() => lstatSync(to)) !== undefined;
  };
  // A link that is moved may lead elsewhere from there.
  const isFile = (path: string, to?: string) =>
    made.has(path) || attempt(() => (to ? lstatSync : statSync)(path).isFile()) === true;
  const needs: Need[] = [];
  for (const { verb, from, to, keeps } of steps) {
    if (verb === 'list') needs.push({ capability: 'read', path: from, isFolder: true });
    else if (verb === 'make') needs.push({ capability: 'write', path: from });
    else if (verb === 'delete' || verb === 'download' || !isFile(from, to)) return undefined;
    else needs.push({ capability: verb === 'move' ? 'write' : 'read', path: from });
    if (!to) continue;
    needs.push({ capability: 'write', path: to });
    if (isThere(to, from)) {
      if (!keeps || (made.has(to) && !isChained)) return undefined;
      continue;
    }
    made.add(to);
    if (verb !== 'move') continue;
    made.delete(from);
    moved.set(from, to);
  }
  return needs;
}
