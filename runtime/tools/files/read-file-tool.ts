import { is } from '../../../common/fields/is.ts';
import { byteSizeText, mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { encodingOf } from '../../../common/text/text-encoding.ts';
import { sniffMime } from '../../../machine/files/sniff-mime.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { documentText, isDocument } from '../../media/documents/document-text.ts';
import { hasExtractableText, isTextMime } from '../../media/facts/file-types.ts';
import { defineTool } from '../define-tool.ts';
import type { ToolContext } from '../tool-context.ts';
import { errorResult, textResult } from '../tool-result.ts';
import { existingPath, pathField } from './existing-path.ts';
import { fileObservation, quickStat } from './file-observation.ts';
import { maskedLines, maskedLinesAround } from './masked-lines.ts';
import { readStart } from './read-start.ts';
import { noteSeen } from './seen-files.ts';
import { decodeText } from './text-encoding.ts';
import { readEffect } from './workspace-paths.ts';

const maxBytesFromStart = 256 * 1024;
const maxBytesFromLine = 8 * mebibyte;
const windowChars = 20_000;
/** UTF-8 takes at most three bytes for each UTF-16 unit. */
const maxWindowBytes = 3 * windowChars;
export const maxSearchedBytes = mebibyte;

export const readFileTool = defineTool({
  name: 'files.read',
  description:
    'Reads a text file, or the text of a PDF or an Office document (a PDF page is one line). A long one comes in windows of lines; each answer says where the next begins.',
  touches: 'read',
  direct: ['without-own-tools', 'without-shell'],
  fields: {
    path: pathField.about('Absolute, or from the workspace.'),
    fromLine: is.integer(1).maybe().about('Default 1.'),
    lines: is.integer(1).maybe().about('How many lines at most.'),
    maxBytes: is.integer(1, maxBytesFromStart).maybe().about('How much of the file is read from line 1.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'inside',
  remote: true,
  needs: { gate: 'read', files: ['path'], series: true },
  describe: ({ path }, context) => readEffect(context, 'Read', path),
  async run({ path: written, fromLine = 1, lines: maxLines = Infinity, maxBytes = maxBytesFromStart }, context) {
    const { path, stats } = await existingPath(context, written);
    if (stats.isDirectory()) return errorResult(`${written} is a folder: files.list shows what is in it.`);
    if (!stats.isFile()) return errorResult(`${written} is not a regular file.`);
    const before = await quickStat(path);
    noteSeen(context, path);
    const shownBytes = fromLine > 1 ? maxBytesFromLine : maxBytes;
    // The text is masked before any cut, and read well past the cut: half a secret would not be known again.
    const bytes = await readStart(
      path,
      Math.min(Math.max(shownBytes, maxBytesFromStart), stats.size || maxBytesFromStart),
    );
    const document = await textOfDocument(context, path, bytes, stats.size);
    if (document === '') {
      const why = sniffMime(bytes) === 'application/pdf' && ', only pictures of its pages: media.view shows them';
      return errorResult(`${written} holds no text${why || ' that can be read'}.`);
    }
    if (document === undefined && !encodingOf(bytes))
      return errorResult(`${written} is not a text file (${byteSizeText(stats.size)}): media.view shows an image.`);
    const isCut = document === undefined && stats.size > shownBytes;
    const isLongUtf8 = document === undefined && fromLine > 1 && encodingOf(bytes) === 'utf-8';
    const wholeLines = isCut ? bytes.subarray(0, bytes.lastIndexOf('\n') + 1) : bytes;
    const { total: count, lines: all } =
      (isLongUtf8 && maskedLinesAround(context.services, wholeLines, fromLine, maxWindowBytes)) ||
      maskedLines(context.services, document ?? decodeText(bytes) ?? '', fromLine, isCut ? shownBytes : undefined);
    const beyond = `only the first ${megabytes(maxBytesFromLine)} of its ${megabytes(stats.size)} can be read this way`;
    if (all.length === 0) return errorResult(isCut ? `${written}: ${beyond}.` : `${written} has only ${count} lines.`);

    const shown = windowOf(all.slice(0, maxLines));
    const lastLine = fromLine + shown.length - 1;
    const total = isCut ? `a file of ${megabytes(stats.size)}` : count;
    const hint =
      document === undefined && stats.size <= maxSearchedBytes
        ? ', or find lines with files.search (content: true)'
        : '';
    const more = isCut || lastLine < count ? `; I go on with fromLine ${lastLine + 1}${hint}` : '';
    const note = more || fromLine > 1 ? `\n[lines ${fromLine}–${lastLine} of ${total}${more}]` : '';
    const observation = await fileObservation(path, 'read', before);
    return { ...textResult(shown.join('') + note || '[empty file]'), structured: { observation } };
  },
});

/** The text of a PDF or an Office document; of a stored one, for those who may use it. */
async function textOfDocument({ services, agent }: ToolContext, path: string, head: Buffer, size: number) {
  const { files, media, paths } = services;
  const stored = blobIdOfPath(paths, path);
  if (!stored) return isDocument(head, path) ? documentText(paths, await readStart(path, size), path) : undefined;
  const file = files.get(stored);
  if (!file || isTextMime(file.mime) || !hasExtractableText(file.mime)) return undefined;
  return media.library.openTo(file.id, agent.id) && files.text(file.id);
}

function windowOf(lines: string[]): string[] {
  const [first = ''] = lines;
  if (first.length > windowChars) {
    return [
      `${firstChars(first, windowChars)}… [line cut: its first ${windowChars} of ${first.replace(/\r?\n$/, '').length} characters]`,
    ];
  }
  let chars = 0;
  const beyond = lines.findIndex((line) => {
    chars += line.length;
    return chars > windowChars;
  });
  return beyond < 0 ? lines : lines.slice(0, beyond);
}

function megabytes(bytes: number): string {
  return `${(bytes / mebibyte).toFixed(1)} MB`;
}
