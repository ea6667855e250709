import { asNumber, asObject } from '../../../../common/json.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { weekMs } from '../../../../common/time/durations.ts';
import { idbKv, kvEntries } from '../../foundation/storage/idb-kv.ts';

// Recordings that the person has made and not sent yet. Storage failures are ignored.

interface Take {
  blob: Blob;
  mime: string;
  seconds: number;
  at: number;
}

const prefix = 'take:';
const maxTakeBytes = 500 * mebibyte;
const queue = new SerialQueue();

export async function saveTake(key: string, take: Take): Promise<void> {
  if (take.blob.size > maxTakeBytes) return dropTake(key);
  await inTurn(async () => {
    await idbKv?.set(prefix + key, take);
    await prune();
  });
}

export function loadTake(key: string): Promise<Take | undefined> {
  return inTurn(async () => {
    await prune();
    const take = await idbKv?.get(prefix + key);
    return isTake(take) ? take : undefined;
  });
}

async function dropTake(key: string): Promise<void> {
  await inTurn(async () => idbKv?.remove(prefix + key));
}

function isTake(value: unknown): value is Take {
  const { blob } = asObject(value);
  return blob instanceof Blob && blob.size > 0;
}

async function prune(): Promise<void> {
  for (const [key, take] of await kvEntries(prefix)) {
    if (Date.now() - (asNumber(asObject(take).at) ?? 0) > weekMs) await idbKv?.remove(key);
  }
}

function inTurn<T>(work: () => Promise<T>): Promise<T | undefined> {
  return queue.run(work).catch(() => undefined);
}
