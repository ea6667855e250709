import { Readable } from 'node:stream';
import { wholeAnswerLimit } from '../../../common/desktop/shell-addresses.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { PageAnswer, PageRequest, Serve } from '../shell.ts';

/** A video asks for the rest by itself. */
const maxPiece = 1024 * 1024;

interface Caller {
  call(method: string, params?: JsonObject): Promise<JsonObject>;
}

/** Answers a request that the browser holds back. */
export async function answerRequest(browser: Caller, paused: JsonObject, serve: Serve): Promise<void> {
  const { requestId } = paused;
  const answer = await serve(readRequest(paused.request)).catch((): PageAnswer => ({ status: 500 }));
  const { status, headers, body } = await wholeAnswer(answer).catch(() => ({ status: 500, headers: {}, body: '' }));
  const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }));
  const fulfilled = { requestId, responseCode: status, responseHeaders, body };
  // The page may have gone meanwhile.
  await browser.call('Fetch.fulfillRequest', fulfilled).catch(() => {});
}

function readRequest(sent: unknown): PageRequest {
  const { method, url, headers, postDataEntries } = isPlainObject(sent) ? sent : {};
  const lower = Object.entries(isPlainObject(headers) ? headers : {}).map(([name, value]) => [
    name.toLowerCase(),
    value,
  ]);
  const parts = Array.isArray(postDataEntries) ? postDataEntries : [];
  const body = Buffer.concat(parts.map(({ bytes }) => Buffer.from(String(bytes ?? ''), 'base64')));
  return {
    method: String(method),
    url: String(url),
    headers: Object.fromEntries(lower),
    body: body.length > 0 ? body : undefined,
  };
}

async function wholeAnswer({ status, headers = {}, body }: PageAnswer) {
  const isPart = status === 206;
  const bytes =
    body instanceof Readable
      ? await readAtMost(body, isPart ? maxPiece : wholeAnswerLimit + 1)
      : Buffer.from(body ?? '');
  if (bytes.length > wholeAnswerLimit) throw new Error('Too large for one answer');
  return { status, headers: isPart ? shorterRange(headers, bytes.length) : headers, body: bytes.toString('base64') };
}

async function readAtMost(stream: Readable, most: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of stream) {
    parts.push(part);
    size += part.length;
    if (size >= most) break;
  }
  return Buffer.concat(parts).subarray(0, most);
}

function shorterRange(headers: Record<string, string>, length: number): Record<string, string> {
  const range = (value: string) => value.replace(/(\d+)-\d+/, (_, start) => `${start}-${Number(start) + length - 1}`);
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => {
      if (/^content-range$/i.test(name)) return [name, range(value)];
      return [name, /^content-length$/i.test(name) ? String(length) : value];
    }),
  );
}
