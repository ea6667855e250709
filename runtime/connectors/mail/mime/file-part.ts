import type { Turns } from '../../../../machine/in-turns.ts';
import { foldHeader } from './fold-header.ts';

export interface MailFile {
  name: string;
  /** The media type. */
  type: string;
  bytes: Buffer;
}

const lineBytes = 57;
const sliceBytes = 1000 * lineBytes;
const maxPieceChars = 50;

/** A file as a part of a message. */
export function* filePart({ name, type, bytes }: MailFile): Turns<Buffer> {
  // Other kinds of parts may not be encoded.
  const shownType = /^(application|audio|font|image|text|video)\/[\w.+-]+$/i.test(type)
    ? type
    : 'application/octet-stream';
  const headers = [
    `Content-Type: ${shownType}`,
    'Content-Transfer-Encoding: base64',
    foldHeader('Content-Disposition', `attachment; ${fileNameParams(name)}`),
  ];
  const pieces = [Buffer.from(`${headers.join('\r\n')}\r\n\r\n`)];
  for (let at = 0; at < bytes.length; at += sliceBytes) {
    const digits = bytes.toString('base64', at, at + sliceBytes);
    pieces.push(Buffer.from(digits.replace(/.{1,76}/g, '$&\r\n'), 'latin1'));
    yield;
  }
  return Buffer.concat(pieces);
}

/** A long name, or one with other letters, is encoded in pieces that fit into lines. */
function fileNameParams(name: string): string {
  if (name.length <= maxPieceChars && /^[\w ()+,.@-]+$/.test(name)) return `filename="${name}"`;
  const pieces = [''];
  for (const char of name) {
    const encoded = /^[\w.-]$/.test(char)
      ? char
      : Buffer.from(char).toString('hex').toUpperCase().replace(/../g, '%$&');
    if ((pieces.at(-1) ?? '').length + encoded.length > maxPieceChars) pieces.push('');
    pieces[pieces.length - 1] += encoded;
  }
  return pieces.map((piece, at) => `filename*${at}*=${at === 0 ? "UTF-8''" : ''}${piece}`).join('; ');
}
