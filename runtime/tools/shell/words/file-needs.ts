// A command that only looks, copies, moves and makes folders does what the tools for files do, and needs no more than they.
import { statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import type { Services } from '../../../services.ts';
import type { Need } from '../../tool-definition.ts';
import { shellDialect } from '../analysis/analyse-command.ts';
import { fileSteps } from './file-steps.ts';

/** Variables, tests and links that are followed show more than the steps tell. */
const isMore = /[$`]|(?:^|[\s;&|])(?:test|\[|for)\s|\s-(?:\w*L|-dereference)/;

/** What such a command touches; nothing for any other, nor where something that was there goes. */
export function fileNeeds({ outside }: Pick<Services, 'outside'>, command: string, cwd: string): Need[] | undefined {
  if (shellDialect(process.platform) !== 'sh' || isMore.test(command)) return undefined;
  const { home, env } = outside;
  const steps = attempt(() => fileSteps(command, { platform: process.platform, cwd, home, env }));
  if (!steps?.length) return undefined;
  /** What the steps before have left or taken away. */
  const now = new Map<string, boolean>();
  const isThere = (path: string) => now.get(path) ?? attempt(() => statSync(path)) !== undefined;
  const isFile = (path: string) => now.get(path) ?? attempt(() => statSync(path).isFile()) === true;
  const needs: Need[] = [];
  for (const { verb, from, to, keeps } of steps) {
    if (verb === 'list') needs.push({ capability: 'read', path: from, isFolder: true });
    else if (verb === 'make') needs.push({ capability: 'write', path: from });
    else if (verb === 'delete' || verb === 'download' || !isFile(from)) return undefined;
    else needs.push({ capability: verb === 'move' ? 'write' : 'read', path: from });
    if (!to) continue;
    needs.push({ capability: 'write', path: to });
    if (isThere(to)) {
      if (keeps) continue;
      return undefined;
    }
    now.set(to, true);
    if (verb === 'move') now.set(from, false);
  }
  return needs;
}
