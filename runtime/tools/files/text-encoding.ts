import { throwBadRequest } from '../../../common/errors.ts';
import { encodingOf, type TextEncoding } from '../../../common/text/text-encoding.ts';
import { decodeCharset } from '../../../machine/decode-charset.ts';

const byteOrderMark = '\uFEFF';

/** Nothing for bytes that are no text. Of a file's beginning, a character that its end cuts in two is left out. */
export function decodeText(bytes: Buffer, isBeginning = false): string | undefined {
  const encoding = encodingOf(bytes);
  if (encoding === 'windows-1252') return decodeCharset(bytes, encoding);
  return encoding && new TextDecoder(encoding).decode(bytes, { stream: isBeginning });
}

/** A text for the place or the end of another: in that one's encoding, with its byte-order mark and Windows line ends. */
export function encodeLike(before: Buffer, written: string, append = false): Buffer {
  const encoding = encodingOf(before);
  const old = decodeText(before);
  if (!encoding || !old) return Buffer.from(written);
  const isWindows = /\r\n/.test(old) && !/(?<!\r)\n/.test(old);
  const text = isWindows ? written.replace(/\r?\n/g, '\r\n') : written;
  const isWide = encoding.startsWith('utf-16');
  if (encoding !== 'utf-8' && !isWide) return encodeOld(text, encoding);
  const hasMark = isWide || before.indexOf(byteOrderMark) === 0;
  const marked = hasMark && !append && !text.startsWith(byteOrderMark) ? byteOrderMark + text : text;
  const bytes = Buffer.from(marked, isWide ? 'utf16le' : 'utf8');
  return encoding === 'utf-16be' ? bytes.swap16() : bytes;
}

function encodeOld(text: string, encoding: TextEncoding): Buffer {
  const codes = codesOf(encoding);
  const bytes = Array.from(text, (char) => {
    const code = codes.get(char);
    if (!code)
      throwBadRequest(
        `Nothing was written: this file is in an old encoding (${encoding}), which has no "${char}". I write it without that, or take another name.`,
      );
    return code;
  });
  return Buffer.from(bytes.flat());
}

/** Each character's one or two bytes. */
function codesOf(encoding: TextEncoding): Map<string, number[]> {
  const codes = Array.from({ length: 256 }, (_, byte) => [byte]);
  if (!encoding.startsWith('windows'))
    for (let lead = 0x81; lead < 0xff; lead++) for (let trail = 0x40; trail < 0xff; trail++) codes.push([lead, trail]);
  const found = new Map<string, number[]>();
  for (const code of codes) {
    const char = decodeCharset(Uint8Array.from(code), encoding);
    if (char !== '\uFFFD' && [...char].length === 1 && !found.has(char)) found.set(char, code);
  }
  return found;
}
