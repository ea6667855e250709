import { isUtf8 } from 'node:buffer';
import { closeSync, mkdirSync, readSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { byteSizeText, mebibyte } from '../../../common/sizes.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { refuseHeldFile } from '../../../machine/files/held-files.ts';
import { writeInto } from '../../../machine/files/move-into-place.ts';
import { appendFileSync, openSync, readFileSync, writeFileSync } from '../../../machine/files/open-file.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { noteMarker, withNoteSource } from '../../memory/words/keep-source.ts';
import { lostAt } from '../../security/gate/yes.ts';
import { allowWritten, writingNeeds } from '../../security/writing-needs.ts';
import { connectorFileAt } from '../../storage/connectors/written-connectors.ts';
import { defineTool } from '../define-tool.ts';
import { keepValues } from '../pipeline/keep-values.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import type { ToolContext } from '../tool-context.ts';
import { textResult } from '../tool-result.ts';
import { pathField } from './existing-path.ts';
import { fileObservation } from './file-observation.ts';
import { replacingWish } from './lost-text.ts';
import { embedPictures, missingPicturesText, pictureNeeds } from './print/embed-pictures.ts';
import { isPdfPrint, printPage } from './print/print-page.ts';
import { isKnown, noteSeen, refuseGone, stateOfFile, whyChanged, whyUnread } from './seen-files.ts';
import { decodeText, encodeLike } from './text-encoding.ts';
import { realPathOfTail, realWorkspacePath, shownPath, workspacePath } from './workspace-paths.ts';

/** An agent never reads more of one file. */
const maxReadBytes = 8 * mebibyte;
const headBytes = 64 * 1024;

const noPrinter =
  'No PDF was written: this Tamsel runs without its window, so it cannot print here. An agent on a PC with the desktop app can make the PDF; otherwise I hand over .html or .md and say so.';

const officePackage = /\.(?:(?:doc|xls|ppt)[xm]|od[tsp])$/i;
const noOfficeText =
  'Nothing was written: text under an Office ending is no Office file and does not open. Word opens a page (.html), Excel a table (.csv); I hand over one of them and say so, or make the real file with a program.';

export const writeFileTool = defineTool({
  name: 'files.write',
  description: 'Writes a file, making its folders as needed. It replaces what the file held, unless I append.',
  touches: 'write',
  direct: ['without-own-tools'],
  onlyHere: ({ host }) =>
    host.printPdf &&
    'A .pdf path with Markdown or a whole HTML page is printed to an A4 PDF, with the pictures that it names by their paths.',
  fields: {
    path: pathField.about('Absolute, or from the workspace.'),
    content: is.text(4 * mebibyte),
    append: is.boolean.maybe().about('Add to the end.'),
    base64: is.boolean.maybe().about('content is bytes in base64.'),
  },
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  remote: true,
  needs: {
    gate: 'write',
    files: ['path'],
    series: true,
    more: ({ path, content, append, base64 }, context) => [
      ...writingNeeds(context.services, workspacePath(context, path), writtenText(content, base64), append),
      ...(isPdfPrint(path, content, base64)
        ? pictureNeeds(context, { html: printPage(content, path), target: path })
        : []),
    ],
    byOt: ['files.writePath'],
  },
  describe({ path, content, append, base64 }, context) {
    const resource = shownPath(context, path);
    const summary = `${append ? 'Append to' : 'Write'} ${resource}`;
    return { summary, given: writtenText(content, base64), resource, reversible: false, external: false };
  },
  refusedNow(context, { path, content, append, base64 }) {
    if (isPdfPrint(path, content, base64)) {
      if (append) return 'A PDF cannot be appended to: I write the whole document in one call.';
      if (!context.services.host.printPdf) return noPrinter;
    }
    if (officePackage.test(path) && !base64) return noOfficeText;
    if (base64 && /[^\w+/=\s-]/.test(content)) return 'content is not base64, so nothing was written.';
    const real = realWorkspacePath(context, path);
    const existing = attempt(() => statSync(real));
    if (existing && !existing.isFile())
      return `${path} is ${existing.isDirectory() ? 'a folder' : 'not a regular file'}.`;
    return append ? undefined : attempt(() => whyChanged(context, real));
  },
  // Only a question needs it.
  async lookUp({ path, append }, context) {
    if (context.deviceId) return {};
    const real = realWorkspacePath(context, path);
    await refuseGone(context, real);
    if (append || verdictFor(context, { capability: 'write', path: real }) === 'open') return {};
    const wish = replacingWish(real, shownPath(context, path), resolveRealPath(context.services.paths.data));
    return wish ? { wish, names: { lost: isKnown(context, real) ? [] : [lostAt(real, stateOfFile(real))] } } : {};
  },
  async run({ path: written, content, append = false, base64 = false }, context) {
    const isPrint = isPdfPrint(written, content, base64);
    const print = isPrint ? await printed(context, content, written) : undefined;
    const path = realPathOfTail(workspacePath(context, written));
    const text = append || base64 || isPrint ? content : await withNoteSource(context, path, content);
    const given = print?.bytes ?? Buffer.from(text, base64 ? 'base64' : 'utf8');
    await refuseGone(context, path);
    const existing = attempt(() => statSync(path));
    refuseHeldFile(path);
    mkdirSync(dirname(path), { recursive: true });
    // Somebody may have saved it while the step waited for the person's yes.
    const unseen = whyChanged(context, path) ?? whyUnread(context, path);
    // What it has not read, it knows no masks of.
    const isExact = isPrint || (unseen && !append);
    const { bytes, note } = isExact
      ? { bytes: given, note: '' }
      : writtenOver(context, path, given, { exact: base64, append });
    const markNote = noteMarker(context, path);
    if (append) appendFileSync(path, bytes);
    else {
      if (unseen && !attempt(() => holds(path, bytes))) throw new OstrelError('conflict', unseen);
      allowWritten(context.services, path, isPrint ? content : bytes.toString());
      if (existing) writeInto(path, bytes);
      else writeFileSync(path, bytes);
    }
    markNote();
    if (!append || !unseen) noteSeen(context, path);

    const pages = isPrint
      ? `, ${countOf(bytes.toString('latin1').match(/\/Type\s*\/Page\b/g)?.length ?? 0, 'page')}`
      : '';
    const done = `${append ? 'Appended to' : 'Wrote'} ${shownPath(context, path)} (${byteSizeText(bytes.length)}${pages}).${note}${missingPicturesText(print?.missing)}`;
    return { ...textResult(done), structured: { observation: await fileObservation(path, 'write') } };
  },
});

function holds(path: string, bytes: Buffer): boolean {
  return statSync(path).size === bytes.length && readFileSync(path).equals(bytes);
}

function writtenText(content: string, base64 = false): string {
  return base64 ? Buffer.from(content, 'base64').toString('utf8') : content;
}

async function printed(context: ToolContext, content: string, target: string) {
  const { host } = context.services;
  if (!host.printPdf) throwBadRequest(noPrinter);
  const { html, missing } = await embedPictures(context, { html: printPage(content, target), target });
  return { bytes: Buffer.from(await host.printPdf(html)), missing };
}

interface Written {
  /** Text that goes as it is, byte for byte, unless a value has to be put back. */
  exact: boolean;
  append: boolean;
}

/** What an agent's bytes become in the place of a file's: the file keeps the values that the agent saw masked. */
function writtenOver(
  context: ToolContext,
  path: string,
  given: Buffer,
  { exact, append }: Written,
): { bytes: Buffer; note: string } {
  if (exact && !isUtf8(given)) return { bytes: given, note: '' };
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  const isWhole = !append && size <= maxReadBytes;
  const before = size > 0 ? headOf(path, isWhole ? size : Math.min(size, headBytes)) : Buffer.of();
  const written = given.toString();
  const handlesWork = connectorFileAt(context.services.paths, path) !== undefined;
  const old = isWhole ? (decodeText(before) ?? '') : '';
  const { text, words } = keepValues(context.services, old, written, shownPath(context, path), { handlesWork });
  const bytes = exact ? (text === written ? given : Buffer.from(text)) : encodeLike(before, text, append);
  return { bytes, note: handlesWork ? '' : notesOf(text !== written, words) };
}

/** So that nobody takes a mask in a file for the value, or believes a value gone that is still there. */
function notesOf(hasValues: boolean, words: readonly string[]): string {
  const masks = words.filter((word) => word !== 'hidden');
  return [
    hasValues ? ' The values that I see masked stay in it.' : '',
    masks.length > 0 ? ` ${masks.join(', ')} stands in it as these words, not as a value.` : '',
  ].join('');
}

function headOf(path: string, length: number): Buffer {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(length);
    return bytes.subarray(0, readSync(file, bytes, 0, length, 0));
  } finally {
    closeSync(file);
  }
}
