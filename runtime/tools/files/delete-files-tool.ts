import { lstatSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { isPlainObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { asOnDisk } from '../../../machine/files/as-on-disk.ts';
import { pathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { lostAt } from '../../security/gate/yes.ts';
import { defineTool } from '../define-tool.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import { linkOnTheWay, placeProblem, placeProblemReal, throwawayPlace } from '../places/place-problem.ts';
import { type ProtectedPlaces, protectedPlacesOf, realPlaces } from '../places/protected-places.ts';
import type { ToolContext } from '../tool-context.ts';
import { errorResult, textResult } from '../tool-result.ts';
import { pathField } from './existing-path.ts';
import { noteLeft } from './seen-files.ts';
import { measureTree, removeTree, type SeenTree } from './trees.ts';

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
    more: (args, { services }) => {
      const paths = givenPaths(args).map((path) => resolve(path));
      const links = paths.filter((path) => attempt(() => lstatSync(path))?.isSymbolicLink());
      return [
        ...links.map((link) => ({ capability: 'write' as const, path: dirname(link) })),
        ...(args.dryRun ? [] : paths.flatMap((path) => services.apps.stopNeeds(path))),
      ];
    },
    byOt: [],
  },
  refusedNow(_, args) {
    const paths = givenPaths(args);
    if (paths.length === 0) return 'No path given: path or paths names what to delete.';
    return paths.length > maxPaths ? `At most ${maxPaths} paths per call.` : undefined;
  },
  // Only a question needs it.
  async lookUp(args, context) {
    const paths = givenPaths(args);
    const isOpen = (path: string) => verdictFor(context, { capability: 'write', path }) === 'open';
    if (args.dryRun || context.deviceId || paths.every(isOpen)) return {};
    const lost: string[] = [];
    const note = (path: string, { state }: SeenTree) => void lost.push(lostAt(path, state));
    const found = await deleteAll(paths, { ...args, dryRun: true }, context, note);
    if (found.every(({ word }) => word !== 'WOULD DELETE')) throwBadRequest(linesOf(found));
    const gone = found.map(({ path, word, text }) => `${path} – ${word === 'WOULD DELETE' ? text : `stays: ${text}`}`);
    const [first = ''] = paths;
    return {
      wish: `delete for good ${paths.length > 1 ? countOf(paths.length, 'file or folder', 'files or folders') : first}`,
      given: gone.join('\n'),
      names: { lost },
    };
  },
  describe(args) {
    const paths = givenPaths(args);
    const more = paths.length > 1 ? ` and ${paths.length - 1} more` : '';
    const summary = `${args.dryRun ? 'Check delete of' : 'Delete'} ${paths[0] ?? 'nothing'}${more}`;
    return { summary, resource: paths.join(' | '), reversible: args.dryRun === true, external: false };
  },
  async run(args, context) {
    const done = await deleteAll(givenPaths(args), args, context, (path, { state }) =>
      context.yes.require({ lost: [lostAt(path, state)] }),
    );
    noteLeft(
      context,
      done.flatMap(({ path, word }) => (/DELETED$/.test(word) ? resolveRealPath(path) : [])),
    );
    const allWent = done.every(({ word }) => word === 'DELETED' || word === 'WOULD DELETE');
    return (allWent ? textResult : errorResult)(linesOf(done));
  },
});

async function deleteAll(
  paths: readonly string[],
  args: { dryRun?: boolean; dataCopy?: boolean },
  { services, signal }: ToolContext,
  found: (path: string, seen: SeenTree) => void,
) {
  const options = { ...args, places: protectedPlacesOf(services), signal, found };
  const outcomes: { path: string; word: DeleteOutcome[0]; text: string }[] = [];
  for (const path of paths) {
    const before = outcomes.find((one) => one.word === 'DELETED' && pathWithin(one.path, path));
    const isGone = before && attempt(() => lstatSync(path)) === undefined;
    const [word, text]: DeleteOutcome = isGone ? ['DELETED', `with ${before.path}`] : await deletePath(path, options);
    outcomes.push({ path, word, text });
  }
  return outcomes;
}

function linesOf(outcomes: Awaited<ReturnType<typeof deleteAll>>): string {
  return outcomes.map(({ path, word, text }) => `${word} ${path} – ${text}`).join('\n');
}

function givenPaths({ path, paths = [] }: { path?: string; paths?: string[] }): string[] {
  return (path === undefined ? paths : [path, ...paths]).map(asOnDisk);
}

type DeleteOutcome = [
  word: 'REFUSED' | 'WOULD DELETE' | 'DELETED' | 'PARTLY DELETED' | 'FAILED' | 'STOPPED',
  text: string,
];

interface DeleteOptions {
  places: ProtectedPlaces;
  signal: AbortSignal;
  dryRun?: boolean;
  dataCopy?: boolean;
  /** Told what would go. What it throws keeps all of it. */
  found(path: string, seen: SeenTree): void;
}

async function deletePath(given: string, options: DeleteOptions): Promise<DeleteOutcome> {
  if (options.signal.aborted) return ['STOPPED', 'not reached'];
  const problem = pathShapeProblem(given, process.platform);
  if (problem) return ['REFUSED', problem];
  try {
    return await checkAndDelete(resolve(given), options);
  } catch (error) {
    if (error instanceof OstrelError) return ['REFUSED', error.message];
    return options.signal.aborted ? ['STOPPED', 'nothing deleted'] : ['FAILED', systemErrorCode(error) ?? 'error'];
  }
}

function pathShapeProblem(path: string, platform: NodeJS.Platform): string | undefined {
  const windows = platform === 'win32';
  if (!path.trim()) return 'an empty path';
  if (path !== path.trim()) return 'the path starts or ends with a space – it is taken exactly as given';
  if ((windows ? /[*?<>|"]/ : /[*?]/).test(path))
    return 'a wildcard or a sign a path cannot hold – one exact path per entry';
  const isAbsolute = (windows ? /^([a-z]:[\\/]|\\\\)/i : /^\//).test(path);
  return isAbsolute ? undefined : 'not an absolute path – the whole path, from the drive or /';
}

async function checkAndDelete(
  path: string,
  { places, signal, dryRun, dataCopy, found }: DeleteOptions,
): Promise<DeleteOutcome> {
  const stats = await lstat(path).catch((error) => {
    if (!['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '')) throw error;
  });
  if (!stats) return ['REFUSED', 'it does not exist'];
  const link = linkOnTheWay(path, places);
  if (link) return ['REFUSED', `the way to it passes the link ${link}; I give the path the link points to`];
  const problem = stats.isSymbolicLink() ? linkProblem(path, places) : placeProblemReal(path, places);
  if (problem) return ['REFUSED', problem];

  const throwaway = throwawayPlace(path, places);
  const copyMayGo = Boolean(dataCopy && throwaway);
  const size = await measureTree(path, signal, { stopAtMark: !copyMayGo });
  if (size.mark && !copyMayGo)
    return ['REFUSED', `it holds a data folder: ${size.mark} – ${dataHint(throwaway, dataCopy)}`];
  found(path, size);
  const isLink = stats.isSymbolicLink();
  if (dryRun) return ['WOULD DELETE', isLink ? 'a link: the link alone, not what it points to' : whatText(size)];

  let count = 0;
  const left: string[] = [];
  try {
    await removeTree(path, { seen: size, signal, removed: () => count++, kept: (one) => left.push(one) });
    if (left[0])
      return ['PARTLY DELETED', `${count} entries deleted; ${left[0]} came or was changed meanwhile, so it stays`];
    return ['DELETED', isLink ? 'the link alone' : whatText(size)];
  } catch (error) {
    if (signal.aborted) return ['STOPPED', `${count} entries deleted, then the call was stopped`];
    const where = (isPlainObject(error) && error.path) || path;
    return ['FAILED', `${count} entries deleted, then ${systemErrorCode(error) ?? 'error'} at ${where}`];
  }
}

/** What counts is where the link stands, not where it points. */
function linkProblem(path: string, places: ProtectedPlaces): string | undefined {
  return (
    placeProblem(path, places) ?? placeProblem(join(resolveRealPath(dirname(path)), basename(path)), realPlaces(places))
  );
}

function dataHint(throwaway: string | undefined, dataCopy: boolean | undefined): string {
  if (throwaway) {
    return `it lies in ${throwaway}, a throwaway place: if this is a throwaway copy (a test's temp folder, a copied browser profile), call again with dataCopy: true`;
  }
  return dataCopy
    ? 'dataCopy only lifts this inside the temp folder or a workspace'
    : "a company's data or a browser profile, also as a copy, does not go this way";
}

function whatText({ files, folders, links, bytes, mark }: SeenTree): string {
  return [
    folders === 0 ? 'a file' : `${files} files in ${folders} folders`,
    deleteSizeText(bytes),
    ...(links > 0 ? [`${links} links removed as links`] : []),
    ...(mark ? [`holds a data copy: ${mark}`] : []),
  ].join(', ');
}

function deleteSizeText(bytes: number): string {
  if (bytes >= 1024 * mebibyte) return `${(bytes / 1024 / mebibyte).toFixed(1)} GB`;
  return bytes >= mebibyte ? `${(bytes / mebibyte).toFixed(1)} MB` : `${Math.ceil(bytes / 1024)} KB`;
}
