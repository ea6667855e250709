import { mkdir, rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { safePathPart } from '../../../machine/files/safe-file-name.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { maxUnasked } from '../../media/store/file-limits.ts';
import type { Services } from '../../services.ts';
import { freeDiskBytes } from '../../storage/free-disk-bytes.ts';
import { gateOtherPc } from '../tools/gate-other-pc.ts';
import { chooseLanding } from './choose-landing.ts';
import { IncomingCopy, noLongerOpen } from './incoming-copy.ts';
import { sizeText } from './size-text.ts';

const keptMs = 5 * minuteMs;
/** Names what is on its way in, so that a kill leaves nothing of it for good. */
const partsKey = 'files.parts';

interface Transfer {
  id: string;
  copy: IncomingCopy;
  timer?: NodeJS.Timeout;
}

/** Takes in files that agents on linked PCs send, piece by piece. */
export class FileReceiver {
  readonly #transfers = new Map<string, Transfer>();

  constructor(private readonly services: Services) {
    const { devices, kv, log } = services;
    for (const { key, value } of kv.list(partsKey)) {
      kv.delete(partsKey, key);
      const part = asText(value);
      if (part) void guardedAsync(log, 'a broken transfer stays', () => rm(part, { recursive: true, force: true }));
    }
    devices.register('files.put', (params, caller, signal) => this.#receive(asObject(params), caller, signal));
  }

  async #receive(params: JsonObject, caller: string, signal: AbortSignal): Promise<JsonObject> {
    const id = asText(params.id);
    if (!/^[0-9a-f-]{36}$/.test(id)) throwBadRequest('A file piece needs its transfer id.');
    // The id belongs to the device that began the transfer.
    const key = `${caller} ${id}`;
    if (params.begin) return this.#begin(key, id, asObject(params.begin), caller, signal);
    const transfer = this.#transfers.get(key);
    if (params.abort) {
      await this.#end(key);
      return { ok: true };
    }
    const { result } = transfer?.copy ?? {};
    if (result && (params.resume || params.done)) return result;
    if (!transfer || result) throw noLongerOpen();
    this.#keep(key, transfer);
    try {
      const answer = await transfer.copy.take(params);
      if (transfer.copy.result) this.services.kv.delete(partsKey, id);
      return { ok: true, ...answer };
    } catch (error) {
      await this.#end(key);
      throw error;
    }
  }

  async #begin(key: string, id: string, begin: JsonObject, caller: string, signal: AbortSignal): Promise<JsonObject> {
    const { pcs, kv, clock } = this.services;
    const name = asText(begin.name);
    if (!name || name.length > 260) throwBadRequest('A transfer names its file or folder.');
    const text = (field: string, maxChars: number) => {
      const given = asText(begin[field]);
      return given && given.length <= maxChars ? given : undefined;
    };
    const [from, at, isFolder] = [text('from', 1024), text('at', 1024), begin.folder === true];
    // An agent over there has no rights of one here that happens to have the same id.
    const agentId = `${caller}:${text('agentId', 200) ?? ''}`;
    const sender = pcs.nameOf(caller) ?? 'linked PC';
    const summary = `Receive the ${isFolder ? 'folder' : 'file'} ${name}`;
    const step = { name: 'files.put', args: { name, folder: isFolder, from: from ?? null, at: at ?? null } };
    await gateOtherPc(this.services, { agentId, agentName: text('agentName', 80), summary, step, signal }, sender);

    const safeName = safePathPart(basename(name));
    const ofOthers = !pcs.isOwnPc(caller);
    const landing = await chooseLanding(this.services, { name: safeName, sender, from, at, agentId, ofOthers });
    const free = freeDiskBytes(landing.dir);
    const size = typeof begin.size === 'number' && begin.size >= 0 ? begin.size : undefined;
    if (size !== undefined && size > free) {
      const own = pcs.nameOf() ?? 'this PC';
      const text = `${name} is ${sizeText(size)}, and ${own} has only ${sizeText(free)} free where it would land (${landing.dir}).`;
      throw new OstrelError('conflict', text);
    }
    // A device that begins again under the same id has given up what it sent before.
    await this.#end(key);
    const copy = new IncomingCopy(
      { id, name: safeName, isFolder, maxBytes: size ?? Math.min(free, maxUnasked) },
      landing,
    );
    kv.set(partsKey, id, copy.part, clock.now());
    const transfer = { id, copy };
    this.#transfers.set(key, transfer);
    this.#keep(key, transfer);
    if (isFolder) await mkdir(copy.part);
    return dropUndefined({ ok: true, landing: landing.dir, note: landing.note });
  }

  /** Forgets a finished transfer after a while, and drops one that has stopped. */
  #keep(key: string, transfer: Transfer): void {
    clearTimeout(transfer.timer);
    const end = () => guardedAsync(this.services.log, 'a broken transfer stays', () => this.#end(key));
    transfer.timer = setTimeout(() => void end(), keptMs).unref();
  }

  async #end(key: string): Promise<void> {
    const transfer = this.#transfers.get(key);
    if (!transfer) return;
    clearTimeout(transfer.timer);
    this.#transfers.delete(key);
    await transfer.copy.drop();
    this.services.kv.delete(partsKey, transfer.id);
  }
}
