import { decodeCharset } from '../../../../machine/decode-charset.ts';
import { decodeQuotedPrintable } from './quoted-printable.ts';

const encodedWord = /=\?([^\s?]{1,75})\?([bq])\?([^?]*)\?=/gi;
const maxWordBytes = 45;

/** A mail server may refuse lines of more than 998 characters, and a word without blanks cannot be folded. */
const maxUnfoldable = 900;

/** A header's text as people read it, on one line whatever was encoded in it. */
export function decodeWords(text: string): string {
  if (!text.includes('=?')) return text;
  const pieces: string[] = [];
  let end: number | undefined;
  let charset = '';
  let bytes: Buffer[] = [];
  const decode = () => {
    if (bytes.length > 0) pieces.push(decodeCharset(Buffer.concat(bytes), charset));
    bytes = [];
  };
  for (const word of text.matchAll(encodedWord)) {
    const [whole, label = '', encoding = '', content = ''] = word;
    const between = text.slice(end ?? 0, word.index);
    const goesOn = end !== undefined && !between.trim();
    const [wordCharset = ''] = label.toLowerCase().split('*');
    // A character may be split across two words.
    if (!goesOn || wordCharset !== charset) decode();
    if (!goesOn) pieces.push(between);
    charset = wordCharset;
    bytes.push(
      /b/i.test(encoding) ? Buffer.from(content, 'base64') : decodeQuotedPrintable(content.replaceAll('_', ' ')),
    );
    end = word.index + whole.length;
  }
  decode();
  return [...pieces, text.slice(end ?? 0)].join('').replace(/[\u0000-\u001f\u007f\u2028\u2029]+/g, ' ');
}

/** A text for a header of ours: one line, in plain ASCII. */
export function encodeHeaderText(text: string): string {
  const line = text.replace(/[\r\n]+/g, ' ').trim();
  if (!needsWords(line)) return line;
  const words: string[] = [];
  let word = '';
  let size = 0;
  for (const char of line) {
    const bytes = Buffer.byteLength(char);
    if (size + bytes > maxWordBytes) {
      words.push(word);
      word = '';
      size = 0;
    }
    word += char;
    size += bytes;
  }
  return [...words, word].map((piece) => `=?UTF-8?B?${Buffer.from(piece).toString('base64')}?=`).join(' ');
}

/** Besides other characters, what would be read as an encoded word, and what no line could hold. */
export function needsWords(line: string): boolean {
  return (
    !/^[\x20-\x7e]*$/.test(line) ||
    line.includes('=?') ||
    line.split(/(?<=\S)(?= )/).some((part) => part.length > maxUnfoldable)
  );
}
