import { isFileId } from '../../../common/ids.ts';
import { fileIdOfRef } from '../../media/blocks/agent-attachments.ts';
import { resolveWorkspacePath } from '../../media/blocks/deliverable-paths.ts';
import { folderOfRun } from '../../media/paths/folder-of-run.ts';
import type { Services } from '../../services.ts';

const maxCommas = 6;
const ending = /\.(?:[a-z\d]{1,5}|[A-Z\d]{1,5})$/;

/**
 * The files that a block's tag names. A name may hold a comma itself, so the longest that there is counts: "Meyer, Offer.pdf" is
 * not the "Offer.pdf" of somebody else. What names no file and has no ending is the beginning of a name, too.
 */
export async function namedFiles(services: Services, runId: string, written: string): Promise<string[]> {
  if (!written.trim()) return [];
  const folder = folderOfRun(services, runId);
  const isThere = async (name: string) =>
    isFileId(fileIdOfRef(services.paths, name)) ||
    !('refusal' in (await resolveWorkspacePath(services.paths, name, folder)));

  const pieces = written.split(/([,;\n])/);
  const between = (from: number, to: number) => pieces.slice(from, to).join('').trim();
  const names: string[] = [];
  // Every second piece is what parts them.
  for (let from = 0; from < pieces.length; ) {
    let to = Math.min(pieces.length, from + 2 * maxCommas + 1);
    while (to > from && !(await isThere(between(from, to)))) to -= 2;
    if (to <= from) for (to = from + 1; to < pieces.length && !ending.test(between(from, to)); ) to += 2;
    const name = between(from, to);
    if (name) names.push(name);
    from = to + 1;
  }
  return names;
}
