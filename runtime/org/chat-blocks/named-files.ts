import { isFileId } from '../../../common/ids.ts';
import { fileIdOfRef } from '../../media/blocks/agent-attachments.ts';
import { resolveWorkspacePath } from '../../media/blocks/deliverable-paths.ts';
import { folderOfRun } from '../../media/paths/folder-of-run.ts';
import type { Services } from '../../services.ts';

const maxCommas = 6;
/** With a letter in it: "Meyer 1.2" is no file yet. */
const ending = /\.(?=\d*[a-zA-Z])(?:[a-z\d]{1,8}|[A-Z\d]{1,8})$/;

/**
 * The files that a block's tag names. A name may hold a comma itself, so the longest that there is counts: "Meyer, Offer.pdf" is
 * not the "Offer.pdf" of somebody else. What names no file and has no ending is the beginning of a name, too.
 */
export async function filesNamedInTag(services: Services, runId: string, written: string): Promise<string[]> {
  if (!written.trim()) return [];
  const folder = folderOfRun(services, runId);
  const isThere = async (name: string) =>
    isFileId(fileIdOfRef(services.paths, name)) ||
    !('refusal' in (await resolveWorkspacePath(services.paths, name, folder)));

  const pieces = written.split(/([,;\n])/);
  const between = (from: number, to: number) => unquoted(pieces.slice(from, to).join('').trim());
  const names: string[] = [];
  // Every second piece is what parts them.
  for (let from = 0; from < pieces.length; ) {
    if (!between(from, from + 1)) {
      from += 2;
      continue;
    }
    let to = Math.min(pieces.length, from + 2 * maxCommas + 1);
    while (to > from && !(await isThere(between(from, to)))) to -= 2;
    if (to <= from) for (to = from + 1; to < pieces.length && !ending.test(between(from, to)); ) to += 2;
    names.push(between(from, to));
    from = to + 1;
  }
  return names;
}

function unquoted(name: string): string {
  return /^(["'])(.*)\1$/s.exec(name)?.[2]?.trim() ?? name;
}
