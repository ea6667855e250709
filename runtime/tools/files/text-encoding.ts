import { isUtf8 } from 'node:buffer';
import { throwBadRequest } from '../../../common/errors.ts';
import { decodeCharset } from '../../../machine/decode-charset.ts';

type Encoding = 'utf-8' | 'utf-16le' | 'windows-1252';

const byteOrderMark = '\uFEFF';
const allBytes = Uint8Array.from({ length: 256 }, (_, byte) => byte);

/** Nothing for bytes that are no text. */
export function encodingOf(bytes: Buffer): Encoding | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes.subarray(0, 8192).includes(0)) return undefined;
  return isUtf8(bytes) || !isOfOldProgram(bytes) ? 'utf-8' : 'windows-1252';
}

export function decodeText(bytes: Buffer): string | undefined {
  const encoding = encodingOf(bytes);
  if (encoding === 'windows-1252') return decodeCharset(bytes, encoding);
  return encoding && new TextDecoder(encoding).decode(bytes);
}

/** A text for the place or the end of another: in that one's encoding, with its byte-order mark and Windows line ends. */
export function encodeLike(before: Buffer, written: string, append = false): Buffer {
  const encoding = encodingOf(before);
  const old = decodeText(before);
  if (!encoding || !old) return Buffer.from(written);
  const isWindows = /\r\n/.test(old) && !/(?<!\r)\n/.test(old);
  const text = isWindows ? written.replace(/\r?\n/g, '\r\n') : written;
  if (encoding === 'windows-1252') return encodeOld(text);
  const hasMark = encoding === 'utf-16le' || before.indexOf(byteOrderMark) === 0;
  const marked = hasMark && !append && !text.startsWith(byteOrderMark) ? byteOrderMark + text : text;
  return Buffer.from(marked, encoding === 'utf-16le' ? 'utf16le' : 'utf8');
}

/** A UTF-8 text that is broken in places, or cut at its end, has other letters that read well. */
function isOfOldProgram(bytes: Buffer): boolean {
  const read = new TextDecoder().decode(bytes, { stream: true });
  return read.includes('\uFFFD') && !/[^\0-\x7f\uFFFD]/.test(read);
}

function encodeOld(text: string): Buffer {
  const chars = decodeCharset(allBytes, 'windows-1252');
  const codes = Array.from(text, (char) => {
    const code = chars.indexOf(char);
    if (code < 0)
      throwBadRequest(
        `Nothing was written: this file is in an old encoding (Windows-1252), which has no "${char}". I write it without that, or take another name.`,
      );
    return code;
  });
  return Buffer.from(codes);
}
