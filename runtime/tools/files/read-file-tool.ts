import { is } from '../../../common/fields/is.ts';
import { textPortion } from '../../../common/portion.ts';
import { byteSizeText, mebibyte } from '../../../common/sizes.ts';
import { encodingOf } from '../../../common/text/text-encoding.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { isDocument } from '../../media/documents/document-text.ts';
import { decideMime, hasExtractableText, isTextMime } from '../../media/facts/file-types.ts';
import { defineTool } from '../define-tool.ts';
import type { ToolContext } from '../tool-context.ts';
import { errorResult, textResult } from '../tool-result.ts';
import { existingPath, pathField } from './existing-path.ts';
import { fileObservation, quickStat } from './file-observation.ts';
import { documentLines, firstLines, linesFrom } from './lines-from.ts';
import { readStart } from './read-start.ts';
import { noteSeen } from './seen-files.ts';
import { readEffect } from './workspace-paths.ts';

const maxBytesFromStart = 256 * 1024;
const windowChars = 20_000;
/** UTF-8 takes at most three bytes for each UTF-16 unit. */
const maxWindowBytes = 3 * windowChars;
export const maxSearchedBytes = mebibyte;
const pdfMime = 'application/pdf';

export const readFileTool = defineTool({
  name: 'files.read',
  description:
    'Reads a text file, or the text of a PDF or an Office document (a PDF page is one line). A long one comes in windows of lines; each answer says where the next begins.',
  touches: 'read',
  direct: ['without-own-tools', 'without-shell'],
  fields: {
    path: pathField.about('Absolute, or from the workspace.'),
    fromLine: is.integer(1).maybe().about('Default 1.'),
    fromChar: is.integer(1).maybe().about('In a first line that is longer than a window.'),
    lines: is.integer(1).maybe().about('How many lines at most.'),
    maxBytes: is.integer(1, maxBytesFromStart).maybe().about('How much of the file is read from line 1.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'inside',
  remote: true,
  needs: { gate: 'read', files: ['path'], series: true },
  describe: ({ path }, context) => readEffect(context, 'Read', path),
  async run(args, context) {
    const {
      path: written,
      fromLine = 1,
      fromChar = 1,
      lines: maxLines = Infinity,
      maxBytes = maxBytesFromStart,
    } = args;
    const { path, stats } = await existingPath(context, written);
    if (stats.isDirectory()) return errorResult(`${written} is a folder: files.list shows what is in it.`);
    if (!stats.isFile()) return errorResult(`${written} is not a regular file.`);
    const before = await quickStat(path);
    noteSeen(context, path);
    const isFirst = fromLine === 1 && fromChar === 1;
    // The text is masked before any cut, and read well past the cut: half a secret would not be known again.
    const head = await readStart(
      path,
      Math.min(Math.max(maxBytes, maxBytesFromStart), stats.size || maxBytesFromStart),
    );
    const file = { path, size: stats.size, head };
    const mime = documentMime(context, path, head);
    if (!mime && !encodingOf(head))
      return errorResult(`${written} is not a text file (${byteSizeText(stats.size)}): media.view shows an image.`);
    const { services } = context;
    const found = mime
      ? await documentLines(services, { ...file, mime }, fromLine)
      : isFirst
        ? firstLines(services, file, maxBytes)
        : await linesFrom(services, file, fromLine, maxWindowBytes);
    const { lines: all, total, goesOn } = found;
    if (mime && fromLine === 1 && !goesOn && !all.join('').trim()) {
      const why = mime === pdfMime && ', only pictures of its pages: media.view shows them';
      return errorResult(`${written} holds no text${why || ' that can be read'}.`);
    }
    const [first] = all;
    if (first === undefined)
      return errorResult(goesOn ? `${written} can't be read so far in.` : `${written} has only ${total ?? 0} lines.`);
    if (fromChar > 1 && fromChar > first.length)
      return errorResult(`Only ${first.length} characters of line ${fromLine} can be read this way.`);

    const { text, count } = windowOf(all.slice(0, maxLines), {
      fromLine,
      fromChar,
      isOpen: goesOn && all.length === 1,
    });
    const lastLine = fromLine + count - 1;
    const hint = !mime && stats.size <= maxSearchedBytes ? ', or find lines with files.search (content: true)' : '';
    const isLast = !goesOn && lastLine >= (total ?? 0);
    const more = isLast ? '' : `; I go on with fromLine ${lastLine + 1}${hint}`;
    const of = total ?? `a file of ${byteSizeText(stats.size)}`;
    const note = count > 0 && (more || !isFirst) ? `\n[lines ${fromLine}–${lastLine} of ${of}${more}]` : '';
    const observation = await fileObservation(path, 'read', before);
    return { ...textResult(text + note || '[empty file]'), structured: { observation } };
  },
});

/** That of a PDF or an Office document; of a stored one, for those who may use it. */
function documentMime({ services, agent }: ToolContext, path: string, head: Buffer): string | undefined {
  const { files, media, paths } = services;
  const stored = blobIdOfPath(paths, path);
  if (!stored) return isDocument(head, path) ? decideMime(head, path) : undefined;
  const file = files.get(stored);
  if (!file || isTextMime(file.mime) || !hasExtractableText(file.mime)) return undefined;
  return media.library.openTo(file.id, agent.id) && file.mime;
}

/** As many whole lines as fit; of a first line that is too long, a part. */
function windowOf(
  lines: readonly string[],
  { fromLine, fromChar, isOpen }: { fromLine: number; fromChar: number; isOpen?: boolean },
): { text: string; count: number } {
  const [first = '', ...others] = lines;
  if (first.length - fromChar >= windowChars) {
    const rest = (left: number, next: number) =>
      `${isOpen ? 'more than ' : ''}${left} more characters of line ${fromLine}; I go on with fromLine ${fromLine}, fromChar ${next + 1}`;
    return { text: textPortion(first, windowChars, rest, fromChar - 1), count: 0 };
  }
  let chars = 0;
  const all = [first.slice(fromChar - 1), ...others];
  const beyond = all.findIndex((line) => {
    chars += line.length;
    return chars > windowChars;
  });
  const shown = beyond < 0 ? all : all.slice(0, beyond);
  return { text: shown.join(''), count: shown.length };
}
