import { lstatSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../define-tool.ts';
import { protectedPlacesOf } from '../places/protected-places.ts';
import { errorResult, textResult } from '../tool-result.ts';
import { deletePath } from './delete-path.ts';
import { pathField } from './existing-path.ts';

const maxPaths = 20;

export const deleteFilesTool = defineTool({
  name: 'files.delete',
  description:
    "Deletes files or folders by their exact paths; dryRun first shows me what would go. Each path is one absolute path, taken as it is (no shell, so spaces need no quotes); links inside are removed as links, not entered. A link itself (a junction) goes with its own path, never through the folder it points to. It refuses company data folders, this PC's plan logins, the app's installation, browser profiles, any folder holding one of them, a path that passes a link on its way, and a folder with a data copy inside; a throwaway copy in the temp folder or a workspace (a test's ostrel.db, a copied profile) goes with dataCopy: true.",
  touches: 'write',
  direct: ['without-own-tools'],
  fields: {
    path: pathField.maybe().about('One absolute path.'),
    paths: is.list(pathField, maxPaths).maybe().about('Several absolute paths.'),
    dryRun: is.boolean.maybe().about('Only show what would go.'),
    dataCopy: is.boolean
      .maybe()
      .about(
        'The folder is a throwaway copy of company or browser data (a data mark such as ostrel.db or Local State inside) in the temp folder or a workspace: it may go. Never for real data folders, the app or real browser profiles – those stay refused.',
      ),
  },
  category: 'delete',
  does: 'changes',
  shows: 'theirs',
  remote: true,
  needs: {
    gate: 'write',
    files: ['path', 'paths'],
    // The gate judges a link by where it points, but removing one changes the folder it stands in.
    more: (args) =>
      givenPaths(args)
        .map((path) => resolve(path))
        .filter((path) => attempt(() => lstatSync(path))?.isSymbolicLink())
        .map((link) => ({ capability: 'write', path: dirname(link) })),
  },
  describe(args) {
    const paths = givenPaths(args);
    const more = paths.length > 1 ? ` and ${paths.length - 1} more` : '';
    const summary = `${args.dryRun ? 'Check delete of' : 'Delete'} ${paths[0] ?? 'nothing'}${more}`;
    return { summary, resource: paths.join(' | '), reversible: args.dryRun === true, external: false };
  },
  async run(args, { services, signal }) {
    const paths = givenPaths(args);
    if (paths.length === 0) return errorResult('No path given: path or paths names what to delete.');
    if (paths.length > maxPaths) return errorResult(`At most ${maxPaths} paths per call.`);
    const options = { ...args, places: protectedPlacesOf(services), signal };
    const lines: string[] = [];
    let allWent = true;
    for (const path of paths) {
      const [word, text] = await deletePath(path, options);
      lines.push(`${word} ${path} – ${text}`);
      allWent &&= word === 'DELETED' || word === 'WOULD DELETE';
    }
    return (allWent ? textResult : errorResult)(lines.join('\n'));
  },
});

function givenPaths({ path, paths = [] }: { path?: string; paths?: string[] }): string[] {
  return path === undefined ? paths : [path, ...paths];
}
