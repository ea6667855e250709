import { isAscii } from 'node:buffer';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { hasMoreValues } from '../../net/incoming/json-values.ts';

// A piece of a file is one long base64 text in a short answer. JSON would copy and search it several times, which takes
// longer than to read, seal and send it. So it is written and read apart from what stands around it, to the same bytes.
const longChars = 64 * 1024;
const plainText = /^[\w+/=-]*$/;
const opening = Buffer.from('"result":{"data":"');
const mostBefore = 64;
const quote = 0x22;

interface Piece extends JsonObject {
  data: string;
}

/** JSON begins with none. After it stand the length of the rest's JSON, that JSON, and the bytes as they are. */
const rawMark = 0;
const rawHead = 5;

/** In parts, for to put them together would copy a piece of a file once more. */
export function messageBytes(message: unknown): Uint8Array[] {
  if (isPlainObject(message) && isPlainObject(message.result) && message.result.data instanceof Uint8Array)
    return rawBytes(message, message.result, message.result.data);
  const piece = isPlainObject(message) && typeof message.id === 'number' ? pieceOf(message.result) : undefined;
  if (!piece || Object.keys(message as object).length !== 2) return [Buffer.from(JSON.stringify(message))];
  const { data, ...others } = piece;
  const around = JSON.stringify({ id: (message as JsonObject).id, result: { data: '', ...others } });
  const at = around.indexOf('""') + 1;
  return [Buffer.from(around.slice(0, at)), Buffer.from(data, 'latin1'), Buffer.from(around.slice(at))];
}

/** Throws for what is no JSON, or holds more values than that. */
export function messageFrom(bytes: Uint8Array, maxValues: () => number): unknown {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (buffer[0] === rawMark) return fromRaw(buffer, maxValues);
  const from = buffer.length < longChars ? -1 : buffer.subarray(0, mostBefore).indexOf(opening) + opening.length;
  const end = from < opening.length ? -1 : buffer.indexOf(quote, from);
  const data = end - from < longChars ? '' : buffer.toString('latin1', from, end);
  if (data && plainText.test(data)) {
    const message = parse(Buffer.concat([buffer.subarray(0, from), buffer.subarray(end)]), maxValues);
    const result = isPlainObject(message) ? message.result : undefined;
    if (isPlainObject(result) && result.data === '') {
      result.data = data;
      return message;
    }
  }
  return parse(buffer, maxValues);
}

/** Only for who has asked for it: other versions of the app don't know this form. */
function rawBytes(message: JsonObject, { data: _, ...others }: JsonObject, data: Uint8Array): Uint8Array[] {
  const around = Buffer.from(JSON.stringify({ ...message, result: others }));
  const head = Buffer.alloc(rawHead, rawMark);
  head.writeUInt32BE(around.length, 1);
  return [head, around, data];
}

function fromRaw(buffer: Buffer, maxValues: () => number): unknown {
  const end = rawHead + buffer.readUInt32BE(1);
  const message = parse(buffer.subarray(rawHead, end), maxValues);
  if (!isPlainObject(message) || !isPlainObject(message.result) || end > buffer.length) throw new Error('no message');
  return { ...message, result: { ...message.result, data: buffer.subarray(end) } };
}

function pieceOf(result: unknown): Piece | undefined {
  if (!isPlainObject(result) || typeof result.data !== 'string' || result.data.length < longChars) return undefined;
  return plainText.test(result.data) ? (result as Piece) : undefined;
}

function parse(buffer: Buffer, maxValues: () => number): unknown {
  if (hasMoreValues(buffer, maxValues)) throw new Error('too many values');
  // Plain ASCII is read many times faster as such.
  return JSON.parse(buffer.toString(isAscii(buffer) ? 'latin1' : 'utf8'));
}
