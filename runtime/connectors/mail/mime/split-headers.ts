import { decodeCharset } from '../../../../machine/decode-charset.ts';

/** Values by name in lower case, in the order of the message, each on one line. */
export type HeaderMap = ReadonlyMap<string, string[]>;

/** Mail servers take far less; what lies beyond is not read. */
const maxHeaderBytes = 256 * 1024;
const maxHeaderLines = 20_000;

/** The first empty line parts them. Without one there is no body. */
export function splitHeaders(message: Buffer, maxLines = maxHeaderLines): { headers: HeaderMap; body: Buffer } {
  const { end, bodyStart } = headerEnd(message);
  const block = message.toString('latin1', 0, Math.min(end, maxHeaderBytes)).replace(/\r(?!\n)|\0/g, ' ');
  const headers = new Map<string, string[]>();
  const add = (pieces: string[]) => {
    const line = pieces.join(' ');
    const colon = line.indexOf(':');
    if (colon < 1) return;
    const name = line.slice(0, colon).trim().toLowerCase();
    const value = rawText(line.slice(colon + 1).trim());
    const values = headers.get(name);
    if (values) values.push(value);
    else headers.set(name, [value]);
  };
  let pieces: string[] = [];
  for (const line of block.split(/\r?\n/, maxLines)) {
    if (/^[ \t]/.test(line)) pieces.push(line.trim());
    else {
      add(pieces);
      pieces = [line];
    }
  }
  add(pieces);
  return { headers, body: message.subarray(bodyStart) };
}

export function firstHeader(headers: HeaderMap, name: string): string | undefined {
  return headers.get(name)?.[0];
}

/** A part may have no headers at all, and then begins with the empty line. */
function headerEnd(message: Buffer): { end: number; bodyStart: number } {
  const [, blank] = /^(\r?\n)/.exec(message.toString('latin1', 0, 2)) ?? [];
  if (blank) return { end: 0, bodyStart: blank.length };
  const [crlf, lf] = [message.indexOf('\r\n\r\n'), message.indexOf('\n\n')];
  if (crlf >= 0 && (lf < 0 || crlf < lf)) return { end: crlf, bodyStart: crlf + 4 };
  return lf < 0 ? { end: message.length, bodyStart: message.length } : { end: lf, bodyStart: lf + 2 };
}

/** Some senders write UTF-8 or Japanese into headers as it is; what is neither stays Latin-1. */
function rawText(value: string): string {
  if (/\u001b[$(]/.test(value)) return decodeCharset(Buffer.from(value, 'latin1'), 'iso-2022-jp');
  if (!/[\u0080-\u00ff]/.test(value)) return value;
  const text = Buffer.from(value, 'latin1').toString();
  return text.includes('\ufffd') ? value : text;
}
