import { asNumber, asObject, isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { FileBytes } from '../../../media/store/file-pieces.ts';
import type { Services } from '../../../services.ts';

const mostAtOnce = 12;
/** Whatever else goes over the line waits behind what is on its way. */
const quickMs = 400;
/** A smaller piece says nothing of the line. */
const largeBytes = 256 * 1024;

/** A small file that is wanted, and the one who waits for it. */
interface Asked {
  request: JsonObject;
  settle(piece: unknown): void;
}

type Devices = Pick<Services['devices'], 'call'>;

/** So many come in one answer that it stays short. */
export const smallFileBytes = 16 * 1024;
export const togetherOp = 'many';
export const mostTogether = 64;
const pieceMs = minuteMs;
const turns = new WeakMap<Devices, Map<string, TurnsOnLine>>();

/**
 * How many pieces of files are on their way from a PC at the same time: over a quick line enough that neither disk nor line
 * waits for the other, over a slow one a single piece, for people's words go over the same line.
 */
class TurnsOnLine {
  #most = 1;
  #asking = 0;
  readonly #waiting: (() => void)[] = [];

  async run(ask: () => Promise<unknown>): Promise<unknown> {
    if (this.#asking >= this.#most) await new Promise<void>((next) => this.#waiting.push(next));
    else this.#asking++;
    const start = performance.now();
    try {
      const piece = await ask();
      const { data } = asObject(piece);
      const isLarge = (Buffer.isBuffer(data) || typeof data === 'string') && data.length >= largeBytes;
      if (isLarge) this.#most = Math.min(mostAtOnce, this.#most + 1);
      return piece;
    } finally {
      if (performance.now() - start > quickMs) this.#most = 1;
      this.#asking--;
      for (; this.#asking < this.#most && this.#waiting.length > 0; this.#asking++) this.#waiting.shift()?.();
    }
  }
}
const waiting = new WeakMap<Devices, Map<string, Asked[]>>();

/** `raw`: newer versions of the app give the bytes as they are, instead of as text. */
export function askForPiece(devices: Devices, pcId: string, request: JsonObject): Promise<unknown> {
  const byPc = turns.get(devices) ?? new Map<string, TurnsOnLine>();
  turns.set(devices, byPc);
  const ofPc = byPc.get(pcId) ?? new TurnsOnLine();
  byPc.set(pcId, ofPc);
  return ofPc.run(() => devices.call(pcId, 'sync.file', { ...request, raw: true }, { timeoutMs: pieceMs }));
}

/** Small files that are wanted of a PC at the same time come in one answer: a call for each takes longer than the file. */
export function askTogether(devices: Devices, pcId: string, request: JsonObject): Promise<unknown> {
  return new Promise((settle) => {
    const byPc = waiting.get(devices) ?? new Map<string, Asked[]>();
    waiting.set(devices, byPc);
    const asked = byPc.get(pcId) ?? [];
    asked.push({ request, settle });
    byPc.set(pcId, asked);
    if (asked.length > 1) return;
    setImmediate(() => {
      byPc.delete(pcId);
      while (asked.length > 0) void ask(devices, pcId, asked.splice(0, mostTogether));
    });
  });
}

async function ask(devices: Devices, pcId: string, asked: readonly Asked[]): Promise<void> {
  const all = { op: togetherOp, of: asked.map(({ request }) => request), joined: true };
  const call = asked.length > 1 && askForPiece(devices, pcId, all);
  // An older version of the app gives one at a time.
  const answer = await Promise.resolve(call).catch(() => undefined);
  const pieces = separate(asObject(answer));
  for (const [at, { request, settle }] of asked.entries()) settle(pieces[at] ?? askForPiece(devices, pcId, request));
}

/** For who has asked for it: the bytes of all pieces one after the other, as they are. */
export function join(pieces: readonly (FileBytes | null)[]): {
  data: Buffer;
  pieces: ({ size: number; length: number } | null)[];
} {
  return {
    data: Buffer.concat(pieces.flatMap((piece) => piece?.data ?? [])),
    pieces: pieces.map((piece) => piece && { size: piece.size, length: piece.data.length }),
  };
}

function separate({ data, pieces }: JsonObject): unknown[] {
  const all: unknown[] = Array.isArray(pieces) ? pieces : [];
  if (!Buffer.isBuffer(data)) return all.map((piece) => (isPlainObject(piece) ? piece : undefined));
  let end = 0;
  return all.map((piece) => {
    const { size, length } = asObject(piece);
    const start = end;
    end += asNumber(length) ?? 0;
    return piece === null ? undefined : { size, data: data.subarray(start, end) };
  });
}
