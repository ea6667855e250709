import { firstChars } from '../../../../common/text/cut-text.ts';
import { decodeCharset } from '../../../../machine/decode-charset.ts';
import { type HeaderParams, parseParams } from './header-params.ts';
import { htmlToText } from './html-to-text.ts';
import { decodeQuotedPrintable } from './quoted-printable.ts';
import { firstHeader, type HeaderMap, splitHeaders } from './split-headers.ts';

export interface MailAttachment {
  name: string;
  /** The media type, in lower case. */
  type: string;
  /** In bytes, decoded. */
  size: number;
}

export interface OpenAttachment extends MailAttachment {
  bytes: Buffer;
}

/** A piece of the text that people read. */
export interface TextPiece {
  text: string;
  fromHtml: boolean;
}

/** What a message holds beside its text, gathered from all its parts. */
export interface FoundParts {
  attachments: OpenAttachment[];
  /** How many parts were looked at. */
  parts: number;
  /** How many of them hold no others. */
  leaves: number;
}

const maxDepth = 12;
const maxParts = 1000;
const maxPartHeaderLines = 200;
const maxName = 255;
const base64Digits = Array.from({ length: 256 }, (_, byte) => /[A-Za-z0-9+/=]/.test(String.fromCharCode(byte)));
const [lineFeed, carriageReturn, dash] = [0x0a, 0x0d, 0x2d];
/** What may follow a boundary: white space, or the end of the message. */
const lineEnds: (number | undefined)[] = [lineFeed, carriageReturn, 0x20, 0x09, undefined];

/** Gives the text of the part, in the order of the message. */
export function walkPart(headers: HeaderMap, body: Buffer, found: FoundParts, depth = 0): TextPiece[] {
  if (++found.parts > maxParts) return [];
  const contentType = parseParams(firstHeader(headers, 'content-type'));
  const { params } = contentType;
  const type = contentType.value || 'text/plain';
  const boundary = params.get('boundary');
  if (type.startsWith('multipart/') && boundary && depth < maxDepth) {
    const parts: TextPiece[][] = [];
    for (const bytes of splitMultipart(body, boundary)) {
      const part = splitHeaders(bytes, maxPartHeaderLines);
      parts.push(walkPart(part.headers, part.body, found, depth + 1));
      if (found.parts > maxParts) break;
    }
    return type === 'multipart/alternative' ? fullestOf(parts) : parts.flat();
  }
  found.leaves++;
  const name = attachmentName(contentType, parseParams(firstHeader(headers, 'content-disposition')));
  if (name !== undefined) {
    const bytes = transferDecode(headers, body);
    found.attachments.push({ name, type: firstChars(type, maxName), size: bytes.length, bytes });
  }
  if (name !== undefined || type.startsWith('multipart/')) return [];
  const text = decodeCharset(transferDecode(headers, body), params.get('charset'));
  const fromHtml = type === 'text/html';
  return [{ text: fromHtml ? htmlToText(text) : text, fromHtml }];
}

/** None for a part that is read as text, and for a multipart that cannot be taken apart. */
export function attachmentName({ value, params }: HeaderParams, disposition: HeaderParams): string | undefined {
  const type = value || 'text/plain';
  const name = disposition.params.get('filename') || params.get('name');
  const isText = type === 'text/plain' || type === 'text/html';
  if (disposition.value !== 'attachment' && (isText || (!name && type.startsWith('multipart/')))) return undefined;
  return firstChars(name || (type === 'message/rfc822' ? 'message.eml' : 'attachment'), maxName);
}

/** The first, which is the plainest, unless another says much more: some only say that there is another. */
function fullestOf(parts: readonly TextPiece[][]): TextPiece[] {
  let fullest: TextPiece[] = [];
  let most = 0;
  for (const pieces of parts) {
    const words = wordsIn(pieces);
    if (words === 0 || words < 1.5 * most) continue;
    fullest = pieces;
    most = words;
  }
  return fullest;
}

/** In letters. Links count for nothing: HTML is full of them. */
function wordsIn(pieces: readonly TextPiece[]): number {
  return pieces.reduce((sum, { text }) => sum + text.replace(/https?:\S+|\s+/g, '').length, 0);
}

/** The parts between the lines that begin with the boundary. One pass over the bytes, whatever the boundary is. */
function* splitMultipart(body: Buffer, boundary: string): Generator<Buffer> {
  const delimiter = Buffer.from(`--${boundary}`);
  let start: number | undefined;
  for (let at = 0; at < body.length; at++) {
    if (body[at] !== dash || (at > 0 && body[at - 1] !== lineFeed) || !standsAt(body, delimiter, at)) continue;
    const end = at + delimiter.length;
    const isLast = body[end] === dash && body[end + 1] === dash;
    // A part inside may have a boundary that only begins like this one.
    if (!isLast && !lineEnds.includes(body[end])) continue;
    if (start !== undefined) yield partOf(body, start, at);
    const next = body.indexOf(lineFeed, end);
    if (isLast || next < 0) return;
    start = next + 1;
    at = next;
  }
  if (start !== undefined) yield body.subarray(start);
}

function transferDecode(headers: HeaderMap, body: Buffer): Buffer {
  const encoding = firstHeader(headers, 'content-transfer-encoding')?.trim().toLowerCase();
  if (encoding === 'base64') return decodeBase64(body);
  return encoding === 'quoted-printable' ? decodeQuotedPrintable(body.toString('latin1')) : body;
}

/** Whatever is no Base64 goes, such as the line ends. */
function decodeBase64(body: Buffer): Buffer {
  const digits = Buffer.allocUnsafe(body.length);
  let size = 0;
  for (let at = 0; at < body.length; at++) {
    const byte = body[at] as number;
    if (base64Digits[byte]) digits[size++] = byte;
  }
  return Buffer.from(digits.toString('latin1', 0, size), 'base64');
}

function standsAt(body: Buffer, wanted: Buffer, at: number): boolean {
  for (let index = 0; index < wanted.length; index++) if (body[at + index] !== wanted[index]) return false;
  return true;
}

/** The line end before a delimiter belongs to the delimiter. */
function partOf(body: Buffer, start: number, delimiter: number): Buffer {
  const end = delimiter - (body[delimiter - 2] === carriageReturn ? 2 : 1);
  return body.subarray(start, Math.max(start, end));
}
