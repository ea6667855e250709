import { isUtf8 } from 'node:buffer';
import { closeSync, readSync, statSync } from 'node:fs';
import { mebibyte } from '../../../common/sizes.ts';
import { openSync } from '../../../machine/files/open-file.ts';
import { connectorFileAt } from '../../storage/connectors/written-connectors.ts';
import { keepValues } from '../pipeline/keep-values.ts';
import type { ToolContext } from '../tool-context.ts';
import { decodeText, encodeLike } from './text-encoding.ts';
import { shownPath } from './workspace-paths.ts';

/** An agent never reads more of one file. */
const maxReadBytes = 8 * mebibyte;
const headBytes = 64 * 1024;

interface Written {
  /** Text that goes as it is, byte for byte, unless a value has to be put back. */
  exact: boolean;
  append: boolean;
}

/** What an agent's bytes become in the place of a file's: the file keeps the values that the agent saw masked. */
export function writtenOver(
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
