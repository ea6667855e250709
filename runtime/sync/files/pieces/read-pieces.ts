import { isPlainObject } from '../../../../common/json.ts';
import { byteSizeText, mebibyte } from '../../../../common/sizes.ts';
import { secondMs } from '../../../../common/time/durations.ts';

/** Another PC that may have the file. */
export interface Holder {
  name: string;
  /** Nothing is taken of a longer file. Whoever asks says so, for that PC may name any size. */
  most: number;
  /** The piece from that byte on. */
  get(offset: number): Promise<unknown>;
}

interface Expected {
  from?: number;
  size?: number;
}

/** That PC has another content than it was asked for. */
export class AnotherFile extends Error {
  constructor() {
    super('another file is there');
  }
}

export class TooLong extends Error {
  constructor(readonly size: number) {
    super(`it is ${byteSizeText(size)} long`);
  }
}

/** Over a quick link some pieces are on their way at once, so that neither disk nor link waits for the other. */
const piecesAhead = 3;
/** Over a slow one, they would only wait for their turn. */
const quickMs = secondMs;
/** For all files that come in at the same time, so that they don't fill the memory. */
const maxOnTheWay = 12;

let onTheWay = 0;

/** The bytes of a file of another PC, piece after piece. */
export async function* readPieces(
  { get, most }: Pick<Holder, 'get' | 'most'>,
  { from = 0, size }: Expected = {},
): AsyncGenerator<Buffer, void> {
  const first = await ask(get, from);
  const total = first.size;
  let { isQuick } = first;
  let step = first.bytes.length;
  if ((size !== undefined && total !== size) || total < from + step) throw new AnotherFile();
  if (total > most) throw new TooLong(total);
  if (step > 0) yield first.bytes;
  const waiting: { offset: number; answer: ReturnType<typeof ask> }[] = [];
  for (let at = from + step, next = at; at < total && step > 0; ) {
    while (
      next < total &&
      (waiting.length === 0 || (isQuick && waiting.length < piecesAhead && onTheWay < maxOnTheWay))
    ) {
      const answer = ask(get, next);
      answer.catch(() => {});
      waiting.push({ offset: next, answer });
      next += step;
    }
    const { offset, answer } = waiting.shift() as (typeof waiting)[number];
    const { size: now, bytes, ...asked } = await answer;
    isQuick = asked.isQuick;
    if (offset !== at) continue;
    if (now !== total || at + bytes.length > total) throw new AnotherFile();
    if (bytes.length === 0) return;
    yield bytes;
    at += bytes.length;
    // It gives less at a time than it did before: what was asked for ahead begins in the wrong places.
    if (bytes.length < step && at < total) [step, next] = [bytes.length, at];
  }
}

async function ask(get: Holder['get'], offset: number): Promise<{ size: number; bytes: Buffer; isQuick: boolean }> {
  const start = performance.now();
  onTheWay++;
  try {
    const piece = await get(offset);
    const { data, size } = isPlainObject(piece) ? piece : {};
    const bytes = typeof data === 'string' ? Buffer.from(data, 'base64') : data;
    const isPiece = Buffer.isBuffer(bytes) && bytes.length <= mebibyte && Number.isSafeInteger(size);
    if (!isPiece) throw new Error('not a file piece');
    return { size: Number(size), bytes, isQuick: performance.now() - start < quickMs };
  } finally {
    onTheWay--;
  }
}
