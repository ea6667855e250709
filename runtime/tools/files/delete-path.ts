import { lstat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { isPlainObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { linkOnTheWay, placeProblem, placeProblemReal, throwawayPlace } from '../places/place-problem.ts';
import { type ProtectedPlaces, realPlaces } from '../places/protected-places.ts';
import { measureTree, removeTree, type SeenTree } from './trees.ts';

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

export async function deletePath(given: string, options: DeleteOptions): Promise<DeleteOutcome> {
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
