import { createHash, randomBytes } from 'node:crypto';
import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, link, lstat, mkdir, rm, rmdir, stat } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { errorText, OstrelError, systemErrorCode } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { copyFile, open } from '../../../machine/files/open-file.ts';
import { copyFolderPrefix } from '../../sync/files/home/home-path.ts';
import {
  checkFileSize,
  checkOffset,
  fileAnswer,
  pieceBytes,
  readPiece,
  readStart,
  unexpected,
} from './file-answers.ts';

const localInUseText = 'A copy already uses this local filename.';
const onItsWayText = 'A copy to this place on the phone is still running.';
const existsText = 'The PC destination already exists. Choose a new name.';
const changedText = 'The PC source file changed during the copy.';
const otherFileText = 'The file on the phone has changed since the copy broke off. The same copy again begins anew.';

export interface PhoneCopy {
  action: 'pull' | 'push';
  /** On the phone. */
  path: string;
  /** On this PC, whole. */
  local: string;
  progress?(bytes: number, size: number): void;
}

/** Who asks for files, and how long they wait. */
export interface FileCall {
  /** The agent's name. */
  by?: string;
  signal: AbortSignal;
  msLeft(): number;
}

/** Says something to one phone. A closing message goes out even when the call was stopped. */
export type SendToPhone = (
  message: JsonObject & { action: string },
  options?: { isClosing?: boolean },
) => Promise<unknown>;

type Transferred = PhoneCopy & Pick<FileCall, 'signal' | 'msLeft'> & { send: SendToPhone };

const mebibyte = 1024 * 1024;
const answerMs = 5 * secondMs;
const brokenCodes = ['unavailable', 'timeout', 'rate_limited'];
/** The files that copies write, each by its phone, or none for this PC, and its path there. */
const inUse = new Set<string>();

/** Copies one file between a phone and this PC, checked from end to end. The same copy again goes on where it broke off. */
export async function copyPhoneFile(phone: string | undefined, copy: Transferred): Promise<object> {
  const { path, local } = copy;
  const isPush = copy.action === 'push';
  const name = process.platform === 'win32' ? local.toLowerCase() : local;
  const written = JSON.stringify(isPush ? [phone, path] : [null, name]);
  if (inUse.has(written)) throw new OstrelError('conflict', isPush ? onItsWayText : localInUseText);
  inUse.add(written);
  try {
    return await new Transfer(copy).run();
  } finally {
    inUse.delete(written);
  }
}

class Transfer {
  readonly #id = randomBytes(16).toString('hex');
  readonly #key: string;
  readonly #hash = createHash('sha256');
  /** As the phone knows it; nothing until it has answered. */
  #size?: number;
  #position = 0;
  #isAsked = false;
  #isAnswered = false;

  constructor(private readonly copy: Transferred) {
    const { local, path } = copy;
    // Whether the phone has to be named depends on how many are linked by then. Another one's file fails the last check.
    this.#key = sha256Hex(JSON.stringify([hostname(), null, local, path]));
  }

  async run(): Promise<object> {
    const { action, path, local, signal } = this.copy;
    signal.throwIfAborted();
    const file = await (action === 'pull' ? openArriving(local, this.#key) : openSource(local));
    let outcome: 'done' | 'paused' | 'failed' = 'failed';
    try {
      const size = await this.#start(file);
      if (await this.#movePieces(file, size)) {
        const sha256 = await this.#finish(file, size);
        outcome = 'done';
        return { path, local, bytes: size, sha256 };
      }
      outcome = 'paused';
      const note = 'Not finished: the time of this call is over. The same call again goes on from here.';
      return { path, local, bytes: this.#position, size, note };
    } catch (error) {
      if (!this.#isBroken(error, file)) throw error;
      outcome = 'paused';
      throw new OstrelError(error.code, this.#stoppedText(error, file), { details: error.details });
    } finally {
      // Of a phone that has not answered, nothing says that the copy can't go on.
      const isKept = outcome === 'paused' || (!this.#isAnswered && file.held > 0);
      await file.close(isKept).catch(() => {});
      const closing = { action: outcome === 'paused' ? 'pause' : 'abort', path, id: this.#id };
      if (this.#isAsked && outcome !== 'done') void this.copy.send(closing, { isClosing: true }).catch(() => {});
    }
  }

  async #start(file: LocalFile): Promise<number> {
    const { action, path, send, signal } = this.copy;
    const offer = action === 'pull' ? { offset: file.held } : { size: file.held, resume: this.#key };
    this.#isAsked = true;
    const answer = fileAnswer(await send({ action, path, id: this.#id, ...offer }));
    this.#isAnswered = true;
    if (action === 'pull' && Number(answer.size) < file.held) throw new OstrelError('conflict', otherFileText);
    const { size, offset } = readStart(answer);
    if (action === 'pull' ? offset !== file.held : size !== file.held) unexpected();
    this.#size = size;
    // What has arrived counts for the digest too.
    while (this.#position < offset) {
      signal.throwIfAborted();
      const length = pieceAt(this.#position, offset);
      const gone = 'The partial file changed. Restart the copy.';
      this.#took(await readPieceAt(file.handle, this.#position, length, gone));
    }
    return size;
  }

  /** Says whether all of it went over before the time was up. */
  async #movePieces({ handle }: LocalFile, size: number): Promise<boolean> {
    const { action, send, signal, msLeft, progress } = this.copy;
    while (this.#position < size) {
      signal.throwIfAborted();
      if (msLeft() < answerMs) return false;
      const [offset, length] = [this.#position, pieceAt(this.#position, size)];
      const message = { action: 'chunk', id: this.#id, offset };
      if (action === 'push') {
        const piece = await readPieceAt(handle, offset, length);
        checkOffset(await send({ ...message, data: piece.toString('base64') }), offset + length);
        this.#took(piece);
      } else {
        const piece = readPiece(checkOffset(await send(message), offset + length), length);
        await writePieceAt(handle, offset, piece);
        this.#took(piece);
      }
      progress?.(this.#position, size);
    }
    return true;
  }

  async #finish(file: LocalFile, size: number): Promise<string> {
    const { action, path, send, signal } = this.copy;
    const sha256 = this.#hash.digest('hex');
    const isPush = action === 'push';
    if (isPush) await file.finish();
    signal.throwIfAborted();
    const message = { action: 'finish', path, id: this.#id, offset: size, ...(isPush && { sha256 }) };
    const answer = fileAnswer(await send(message));
    if (answer.bytes !== size || answer.sha256 !== sha256) {
      throw new OstrelError('conflict', 'SHA-256 did not match; the copy was not verified.');
    }
    signal.throwIfAborted();
    if (!isPush) await file.finish();
    return sha256;
  }

  #took(piece: Buffer): void {
    this.#hash.update(piece);
    this.#position += piece.length;
  }

  /** Another try can go on from here. */
  #isBroken(error: unknown, { held }: LocalFile): error is OstrelError {
    if (!(error instanceof OstrelError) || error.details?.filesOff || this.copy.signal.aborted) return false;
    const hasStarted = this.#size !== undefined;
    const isGone = brokenCodes.includes(error.code) || (error.code === 'not_found' && hasStarted);
    return isGone && (hasStarted || (this.copy.action === 'pull' && held > 0));
  }

  #stoppedText(error: OstrelError, { held }: LocalFile): string {
    const mib = (bytes: number) => (bytes / mebibyte).toFixed(1);
    const where =
      this.#size === undefined ? `${mib(held)} MiB already saved` : `${mib(this.#position)} of ${mib(this.#size)} MiB`;
    return `Copy stopped at ${where}. ${errorText(error)} Run the same copy again after reconnecting, on the same network or after the relay limit resets.`;
  }
}

/** This PC's end of a copy. */
interface LocalFile {
  handle: FileHandle;
  /** How much of it is here. */
  held: number;
  /** The other end has it all, or this one has. Throws when it is not what was copied. */
  finish(): Promise<void>;
  /** `keep`: the copy goes on another time. */
  close(keep: boolean): Promise<void>;
}

/** A file on its way to the phone. */
async function openSource(path: string): Promise<LocalFile> {
  const handle = await open(path, 'r');
  try {
    const before = await handle.stat({ bigint: true });
    const held = checkFileSize(Number(before.size));
    const print = ({ ino, size, mtimeNs }: BigIntStats) => [ino, size, mtimeNs].join();
    return {
      handle,
      held,
      async finish() {
        // Many programs save by putting another file in its place.
        const now = await stat(path, { bigint: true }).catch(() => undefined);
        if (!now || print(now) !== print(before)) throw new OstrelError('conflict', changedText);
      },
      close: () => handle.close(),
    };
  } catch (error) {
    await handle.close().catch(() => {});
    throw error;
  }
}

/** A file on its way from the phone. It lies in a folder beside its place until it is whole. */
async function openArriving(path: string, key: string): Promise<LocalFile> {
  if (await lstat(path).catch(unlessMissing)) throw new OstrelError('conflict', existsText);
  const folder = join(dirname(path), `${copyFolderPrefix}${key.slice(0, 24)}`);
  await mkdir(folder, { mode: 0o700 }).catch((error: unknown) => {
    if (systemErrorCode(error) !== 'EEXIST') throw error;
  });
  if (!(await lstat(folder)).isDirectory()) {
    throw new OstrelError('forbidden', 'The copy folder is not a real directory.');
  }
  const partial = join(folder, 'copy.part');
  const before = await lstat(partial).catch(unlessMissing);
  if (before && !before.isFile()) throw new OstrelError('forbidden', 'The partial file is not a regular file.');
  const flags = constants.O_RDWR | (constants.O_NOFOLLOW ?? 0);
  const handle = await open(partial, before ? flags : flags | constants.O_CREAT | constants.O_EXCL, 0o600);
  const size = checkFileSize((await handle.stat()).size);
  const held = size - (size % pieceBytes);
  await handle.truncate(held);
  return {
    handle,
    held,
    async finish() {
      await handle.sync();
      await putInPlace(partial, path);
    },
    async close(keep) {
      if (keep) await handle.sync().catch(() => {});
      await handle.close().catch(() => {});
      if (keep) return;
      await rm(partial, { force: true }).catch(() => {});
      await rmdir(folder).catch(() => {});
    },
  };
}

/** Whole or not at all, and never over another file. */
async function putInPlace(partial: string, path: string): Promise<void> {
  try {
    await link(partial, path);
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') throw new OstrelError('conflict', existsText);
    // Memory cards and some network folders know no links.
    await copyInPlace(partial, path);
  }
}

async function copyInPlace(partial: string, path: string): Promise<void> {
  try {
    await copyFile(partial, path, constants.COPYFILE_EXCL);
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') throw new OstrelError('conflict', existsText);
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

function unlessMissing(error: unknown): undefined {
  if (systemErrorCode(error) !== 'ENOENT') throw error;
}

/** A whole piece. */
async function readPieceAt(file: FileHandle, at: number, length: number, endText = changedText): Promise<Buffer> {
  const piece = Buffer.alloc(length);
  for (let done = 0; done < length; ) {
    const { bytesRead } = await file.read(piece, done, length - done, at + done);
    if (bytesRead === 0) throw new OstrelError('conflict', endText);
    done += bytesRead;
  }
  return piece;
}

async function writePieceAt(file: FileHandle, at: number, piece: Buffer): Promise<void> {
  for (let done = 0; done < piece.length; ) {
    const { bytesWritten } = await file.write(piece, done, piece.length - done, at + done);
    if (bytesWritten === 0) throw new OstrelError('conflict', 'Could not write the partial file.');
    done += bytesWritten;
  }
}

function pieceAt(position: number, size: number): number {
  return Math.min(pieceBytes, size - position);
}
