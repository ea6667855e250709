import { errorText } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { asObject, asObjects, type JsonObject } from '../../../common/json.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { ForgetPrint, KnownCopies, Twin } from '../../memory/knowledge/copies.ts';
import { forgetCopiesHere } from '../../memory/knowledge/forget-everywhere.ts';
import type { Services } from '../../services.ts';

/** What was forgotten here, by the PC that still has to be told. */
const namespace = 'sync.ledger.forget';
/** The other PC answers once no agent knows the words any more, and is asked anew after a failure. */
const callMs = 10 * minuteMs;
const maxTexts = 64;
const maxChars = 200;

/** What the person has forgotten leaves the contexts of the agents on their other PCs too, however long these are away. */
export class Forgets {
  constructor(private readonly services: Services) {}

  send(copies: KnownCopies): void {
    const { pcs, devices, kv, clock, db } = this.services;
    const own = pcs.own();
    db.tx(() => {
      for (const { id } of own) kv.set(namespace, `${id}/${newId('fg', clock.now())}`, copies, clock.now());
    });
    for (const { id } of own) if (devices.isOnline(id)) void this.catchUp(id);
  }

  /** Tells the PC what it has missed. */
  async catchUp(pcId: string): Promise<void> {
    const { kv, devices, log } = this.services;
    for (const { key, value: print } of kv.list<KnownCopies>(namespace, `${pcId}/`)) {
      try {
        await devices.call(pcId, 'sync.ledger', { op: 'forget', print }, { timeoutMs: callMs });
      } catch (error) {
        return log.info('forget not sent yet', { peer: pcId, error: errorText(error) });
      }
      kv.delete(namespace, key);
    }
  }

  drop(pcId: string): void {
    this.services.kv.deletePrefix(namespace, `${pcId}/`);
  }

  async answer(params: JsonObject): Promise<{ ok: true; items: number }> {
    const given = asObject(params.print);
    const versions = asObjects(given.versions).slice(0, maxTexts).map(readPrint);
    const copies = {
      ...readPrint(given),
      versions: versions.filter(hasWords),
      names: readTexts(given.names),
      // An older version sends none.
      twins: asObjects(given.twins).slice(0, maxTexts).map(readTwin),
    };
    const isEmpty = !hasWords(copies) && copies.versions.length === 0 && copies.names.length === 0;
    return { ok: true, items: isEmpty ? 0 : await forgetCopiesHere(this.services, copies) };
  }
}

function readPrint({ ids, words }: JsonObject): ForgetPrint {
  return { ids: readTexts(ids), words: readTexts(words) };
}

function readTwin({ forgotten, stays }: JsonObject): Twin {
  return { forgotten: readTexts(forgotten), stays: readTexts(stays) };
}

function hasWords({ ids, words }: ForgetPrint): boolean {
  return ids.length + words.length > 0;
}

function readTexts(value: unknown): string[] {
  const isFit = (text: unknown) => typeof text === 'string' && text.trim() !== '' && text.length <= maxChars;
  return (Array.isArray(value) ? value : []).filter(isFit).slice(0, maxTexts);
}
