import { lstat, mkdir, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { defineTool } from '../define-tool.ts';
import type { ToolContext } from '../tool-context.ts';
import { reversibleEffect } from '../tool-effect.ts';
import { refusedAfter } from '../tool-result.ts';
import { pathField } from './existing-path.ts';
import { baseFolder, resolveInside, shownPath, workspacePath } from './workspace-paths.ts';

const maxPaths = 200;

interface Wanted {
  paths: string[];
  to?: string;
  name?: string;
}

export const moveFilesTool = defineTool({
  name: 'files.move',
  description:
    'Moves files of the workspace into another folder of it, or renames one. A name that is taken is refused, so nothing is replaced.',
  fields: {
    paths: is.list(pathField, maxPaths),
    to: pathField.maybe().about('The folder, made when missing; default where they are.'),
    name: is.text(200).maybe().about('The new name, for a single file.'),
  },
  category: 'write_local',
  remote: true,
  needs: {
    gate: 'write',
    files: ['paths'],
    // By the name it gets there, a file may be one that others obey.
    more: (wanted, context) => targetsOf(wanted, context).map((path) => ({ capability: 'write', path })),
  },
  describe(wanted, context) {
    const { paths, to } = wanted;
    const [first = ''] = targetsOf(wanted, context);
    const what = paths.length === 1 ? shownPath(context, paths[0]) : countOf(paths.length, 'file');
    return reversibleEffect(
      `Move ${what} to ${shownPath(context, paths.length === 1 ? first : to)}`,
      paths.join(' | '),
    );
  },
  async run(wanted, context) {
    const { paths, name } = wanted;
    if (name !== undefined && (paths.length !== 1 || basename(name) !== name || /^\.*$/.test(name)))
      throwBadRequest('name is the new name of a single file, without a path.');
    const targets = targetsOf(wanted, context);
    const moves = paths.map((path, index) => ({
      from: realEntry(context, workspacePath(context, path)),
      target: realEntry(context, targets[index] ?? ''),
    }));
    // All are checked before the first one moves.
    if (new Set(moves.map(({ target }) => target)).size < moves.length)
      throwBadRequest('Two of them have the same name, so nothing was moved.');
    for (const { from, target } of moves) {
      const stats = await lstat(from).catch(() => undefined);
      if (!stats?.isFile()) throwBadRequest(`${shownPath(context, from)} is no file, so nothing was moved.`);
      if (await lstat(target).catch(() => undefined))
        throwBadRequest(`${shownPath(context, target)} is there already, so nothing was moved.`);
    }
    const done: string[] = [];
    for (const { from, target } of moves) {
      try {
        await mkdir(dirname(target), { recursive: true });
        await rename(from, target);
      } catch (error) {
        return refusedAfter(done, errorText(error));
      }
      done.push(shownPath(context, target));
    }
    return `Moved to ${done.join(', ')}.`;
  },
});

function targetsOf({ paths, to, name }: Wanted, context: ToolContext): string[] {
  return paths.map((path) => workspacePath(context, join(to ?? dirname(path), name ?? basename(path))));
}

/** No link on the way leads out of the workspace; a link at its end stays what it is. */
function realEntry(context: ToolContext, path: string): string {
  return join(resolveInside(baseFolder(context), dirname(path)), basename(path));
}
