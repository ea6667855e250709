import { appendFile, mkdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { safePathPart } from '../../media/safe-file-name.ts';
import { sha256OfFile } from '../../media/store/file-pieces.ts';
import type { Services } from '../../services.ts';
import { freeDiskBytes } from '../../storage/free-disk-bytes.ts';
import { gateOtherPc } from '../tools/gate-other-pc.ts';
import { chooseLanding } from './choose-landing.ts';
import { sizeText } from './size-text.ts';

const keptMs = 5 * minuteMs;

interface Transfer {
  dir: string;
  name: string;
  /** Where a folder grows until it is whole. */
  work?: string;
  placed: Map<string, string>;
  queue: SerialQueue;
  timer?: NodeJS.Timeout;
  result?: JsonObject;
}

/** Takes in files that agents on linked PCs send, piece by piece. Nothing of a broken transfer stays. */
export class FileReceiver {
  readonly #transfers = new Map<string, Transfer>();

  constructor(private readonly services: Services) {
    services.devices.register('files.put', (params, caller, signal) => this.#receive(asObject(params), caller, signal));
  }

  async #receive(params: JsonObject, caller: string, signal: AbortSignal): Promise<JsonObject> {
    const id = asText(params.id);
    if (!/^[0-9a-f-]{36}$/.test(id)) throwBadRequest('A file piece needs its transfer id.');
    // The id belongs to the device that began the transfer.
    const key = `${caller} ${id}`;
    if (params.begin) return this.#begin(key, id, asObject(params.begin), caller, signal);
    const transfer = this.#transfers.get(key);
    if (params.abort) {
      if (transfer) await this.#drop(key, id, transfer);
      return { ok: true };
    }
    const isDone = transfer?.result && (params.resume || params.done);
    if (isDone) return transfer.result ?? {};
    if (!transfer || transfer.result)
      throw new OstrelError(
        'conflict',
        'This transfer is no longer open here (it stopped); I send it again from the start.',
      );
    this.#keep(key, id, transfer);
    return transfer.queue.run(async () => {
      try {
        return { ok: true, ...(await this.#take(id, transfer, params)) };
      } catch (error) {
        await this.#drop(key, id, transfer);
        throw error;
      }
    });
  }

  async #begin(key: string, id: string, begin: JsonObject, caller: string, signal: AbortSignal): Promise<JsonObject> {
    const { pcs } = this.services;
    const name = asText(begin.name);
    if (!name || name.length > 260) throwBadRequest('A transfer names its file or folder.');
    const text = (field: string, maxChars: number) => asText(begin[field]).slice(0, maxChars) || undefined;
    const [from, at] = [text('from', 1024), text('at', 1024)];
    // An agent over there has no rights of one here that happens to have the same id.
    const agentId = `${caller}:${text('agentId', 200) ?? ''}`;
    const sender = pcs.store.get(caller)?.name ?? 'linked PC';
    const summary = `Receive the ${begin.folder === true ? 'folder' : 'file'} ${name}`;
    const step = {
      name: 'files.put',
      args: { name, folder: begin.folder === true, from: from ?? null, at: at ?? null },
    };
    await gateOtherPc(this.services, { agentId, agentName: text('agentName', 80), summary, step, signal }, sender);

    const safeName = safePathPart(basename(name));
    const { dir, note } = await chooseLanding(this.services, { name: safeName, sender, from, at, agentId });
    await mkdir(dir, { recursive: true });
    const size = typeof begin.size === 'number' && begin.size >= 0 ? begin.size : 0;
    const free = freeDiskBytes(dir);
    if (size > free) {
      const own = pcs.self()?.name ?? 'this PC';
      const text = `${name} is ${sizeText(size)}, and ${own} has only ${sizeText(free)} free where it would land (${dir}).`;
      throw new OstrelError('conflict', text);
    }
    // A device that begins again under the same id has given up what it sent before.
    const former = this.#transfers.get(key);
    if (former) await this.#drop(key, id, former);
    const work = begin.folder === true ? join(dir, `.${id}.partdir`) : undefined;
    if (work) await mkdir(work, { recursive: true });
    const transfer = {
      dir,
      name: safeName,
      work,
      placed: new Map<string, string>(),
      queue: new SerialQueue(),
    };
    this.#transfers.set(key, transfer);
    this.#keep(key, id, transfer);
    return dropUndefined({ ok: true, landing: dir, note });
  }

  async #take(id: string, transfer: Transfer, params: JsonObject): Promise<JsonObject> {
    const { dir, work, placed } = transfer;
    if (params.done === true && work) {
      const path = await moveInto(dir, transfer.name, work);
      transfer.result = { ok: true, path, files: placed.size };
      return transfer.result;
    }
    if (params.resume === true && work && params.rel === undefined) return {};
    const rel = work ? safeRelative(params.rel) : transfer.name;
    const target = join(work ?? dir, rel);
    if (params.dir === true) {
      await mkdir(target, { recursive: true });
      return {};
    }
    const part = join(dirname(target), `.${id}.part`);
    if (params.resume === true) {
      const path = placed.get(rel);
      return path ? { path } : { have: await sizeOf(part) };
    }
    return this.#append(transfer, params, { rel, part, target });
  }

  async #append(
    transfer: Transfer,
    { dataBase64, offset, last, sha256 }: JsonObject,
    { rel, part, target }: { rel: string; part: string; target: string },
  ): Promise<JsonObject> {
    if (typeof dataBase64 !== 'string' || typeof offset !== 'number')
      throwBadRequest('A file piece needs offset and dataBase64.');
    await mkdir(dirname(part), { recursive: true });
    const held = await sizeOf(part);
    if (held !== offset) {
      const text = `This file piece does not follow the last one (${held} bytes so far).`;
      throw new OstrelError('conflict', text);
    }
    await appendFile(part, Buffer.from(dataBase64, 'base64'), { mode: 0o600 });
    if (last !== true) return {};
    if (sha256 !== undefined && (await sha256OfFile(part)) !== asText(sha256).toLowerCase()) {
      const text = `${transfer.name} arrived with other bytes than were sent (sha256); nothing of it was kept.`;
      throw new OstrelError('conflict', text);
    }
    const path = await moveInto(dirname(target), target.slice(dirname(target).length + 1), part);
    transfer.placed.set(rel, path);
    if (!transfer.work) transfer.result = { ok: true, path };
    return { path };
  }

  /** Forgets a finished transfer, and drops one that has stopped. */
  #keep(key: string, id: string, transfer: Transfer): void {
    clearTimeout(transfer.timer);
    transfer.timer = setTimeout(() => {
      if (transfer.result) this.#transfers.delete(key);
      else void guardedAsync(this.services.log, 'a broken transfer stays', () => this.#drop(key, id, transfer));
    }, keptMs).unref();
  }

  async #drop(key: string, id: string, { dir, work, timer }: Transfer): Promise<void> {
    clearTimeout(timer);
    this.#transfers.delete(key);
    await rm(work ?? join(dir, `.${id}.part`), { recursive: true, force: true });
  }
}

/** Never over what is there: "a.txt" becomes "a (2).txt". */
async function moveInto(dir: string, name: string, from: string): Promise<string> {
  const ending = extname(name);
  const stem = ending ? name.slice(0, -ending.length) : name;
  for (let nth = 1; ; nth++) {
    const path = join(dir, nth === 1 ? name : `${stem} (${nth})${ending}`);
    if (await stat(path).catch(() => undefined)) continue;
    await rename(from, path);
    return path;
  }
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.size ?? 0;
}

function safeRelative(rel: unknown): string {
  if (typeof rel !== 'string' || !rel || rel.length > 2048)
    throwBadRequest('A piece of a folder names its place in it (rel).');
  return join(...rel.split('/').map(safePathPart));
}
