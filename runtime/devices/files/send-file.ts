import { createHash, type Hash, randomUUID } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asNumber, asObject, type JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { open } from '../../../machine/files/open-file.ts';
import type { Services } from '../../services.ts';
import { sizeText } from './size-text.ts';

const pieceBytes = mebibyte;
const piecesAhead = 3;
/** A slow link carries one piece at a time, or all else that goes over it would wait behind several. */
const quickMs = secondMs;
const beginMs = 2.5 * minuteMs;
const awayMs = 4 * minuteMs;
const maxResumes = 30;
const againMs = 5 * secondMs;

export interface Target {
  id: string;
  name: string;
}

interface Copy {
  name: string;
  /** Bytes in all. */
  total: number;
  /** Of a folder. */
  files?: number;
  signal: AbortSignal;
}

interface Sent {
  offset: number;
  /** Of all before it. */
  hash: Hash;
}

/** One copy to another PC. It outlasts a cut of some minutes, and goes on where it stopped. */
export class FileCopy {
  readonly id = randomUUID();
  resumed = 0;
  #sent = 0;
  #files = 0;
  #ahead = 0;

  constructor(
    private readonly services: Pick<Services, 'devices' | 'clock'>,
    private readonly target: Target,
    private readonly copy: Copy,
  ) {}

  begin(facts: JsonObject): Promise<JsonObject> {
    const { name, total: size } = this.copy;
    return this.#call({ begin: { name, size, ...facts } }, beginMs);
  }

  /** A request that may simply be sent again. */
  async send(request: JsonObject): Promise<JsonObject> {
    for (;;) {
      try {
        return await this.#call(request);
      } catch (error) {
        await this.#back(error, request.rel);
      }
    }
  }

  /** Gives the path over there. What a file grew by since its size was announced stays here. */
  async sendFile(path: string, size: number, rel?: string): Promise<JsonObject> {
    const file = await open(path);
    try {
      const answer = await this.#sendPieces(file, size, rel);
      this.#files++;
      return answer;
    } finally {
      await file.close();
    }
  }

  async abort(): Promise<void> {
    await this.services.devices.call(this.target.id, 'files.put', { id: this.id, abort: true }).catch(() => {});
  }

  /** Over a quick link some pieces are on their way at once, so that neither disk nor link waits for the other. */
  async #sendPieces(file: FileHandle, size: number, rel?: string): Promise<JsonObject> {
    let sent: Sent = { offset: 0, hash: createHash('sha256') };
    for (;;) {
      const waiting: Promise<JsonObject>[] = [];
      try {
        return await this.#sendFrom(file, size, rel, sent, waiting);
      } catch (error) {
        await Promise.allSettled(waiting);
        const held = await this.#back(error, rel);
        if (held.path) return held;
        const have = asNumber(held.have);
        if (have === undefined) throw new OstrelError('conflict', 'That PC did not say how much of the file it holds.');
        sent = { offset: have, hash: await hashUpTo(file, have) };
      }
    }
  }

  async #sendFrom(
    file: FileHandle,
    size: number,
    rel: string | undefined,
    { offset, hash }: Sent,
    waiting: Promise<JsonObject>[],
  ): Promise<JsonObject> {
    const { clock } = this.services;
    let failed = false;
    for (let at = offset; ; ) {
      const data = await readAt(file, at, Math.min(pieceBytes, size - at));
      const last = at + data.length >= size;
      if (data.length === 0 && !last)
        throw new OstrelError('conflict', 'The file got shorter while it was being sent.');
      // What follows a lost piece would break the copy over there, should the link be back already.
      if (failed) await Promise.all(waiting);
      const sha256 = hash.update(data) && last ? hash.digest('hex') : undefined;
      const start = clock.now();
      const call = this.#call({ rel, offset: at, dataBase64: data.toString('base64'), last, sha256 });
      call.then(
        () => {
          this.#sent += data.length;
          this.#ahead = Math.abs(clock.now() - start) < quickMs ? piecesAhead : 0;
        },
        () => (failed = true),
      );
      waiting.push(call);
      at += data.length;
      while (waiting.length > (last ? 1 : this.#ahead)) {
        await waiting[0];
        waiting.shift();
      }
      if (last) return call;
    }
  }

  async #call(request: JsonObject, timeoutMs?: number): Promise<JsonObject> {
    const { signal } = this.copy;
    signal.throwIfAborted();
    return asObject(
      await this.services.devices.call(this.target.id, 'files.put', { id: this.id, ...request }, { signal, timeoutMs }),
    );
  }

  /** Waits until the PC is back, and gives how far it got. Whatever is no cut of the link is thrown on. */
  async #back(failure: unknown, rel: unknown): Promise<JsonObject> {
    if (!isDrop(failure)) throw failure;
    if (++this.resumed > maxResumes) throw this.#gaveUp('unavailable', `it dropped ${maxResumes} times`);
    for (
      const until = Date.now() + awayMs;
      Date.now() < until;
      await sleep(againMs, undefined, { signal: this.copy.signal })
    ) {
      try {
        return await this.#call({ resume: true, rel });
      } catch (error) {
        if (isDrop(error)) continue;
        const isOlder = error instanceof OstrelError && error.code === 'bad_request';
        const reason = isOlder
          ? `${this.target.name} runs an older Tamsel that cannot go on with a transfer`
          : `it could not go on there (${errorText(error)})`;
        throw this.#gaveUp('conflict', reason);
      }
    }
    throw this.#gaveUp('unavailable', `${this.target.name} did not come back within 4 minutes`);
  }

  #gaveUp(code: 'unavailable' | 'conflict', reason: string): OstrelError {
    const { name, total, files } = this.copy;
    const what = files === undefined ? name : `${name} (${this.#files} of ${files} files)`;
    const text = `The link to ${this.target.name} dropped after ${sizeText(this.#sent)} of ${sizeText(total)} of ${what}, and ${reason}; ${this.target.name} keeps nothing of it – send it again.`;
    return new OstrelError(code, text, { details: { deviceId: this.target.id, reachable: false } });
  }
}

function isDrop(error: unknown): boolean {
  return error instanceof OstrelError && ['unavailable', 'timeout'].includes(error.code) && !error.details?.refused;
}

async function readAt(file: FileHandle, offset: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset);
  return buffer.subarray(0, bytesRead);
}

async function hashUpTo(file: FileHandle, end: number): Promise<Hash> {
  const hash = createHash('sha256');
  for (let at = 0; at < end; ) {
    const data = await readAt(file, at, Math.min(pieceBytes, end - at));
    if (data.length === 0) break;
    hash.update(data);
    at += data.length;
  }
  return hash;
}
