import { randomUUID } from 'node:crypto';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { documentsBase, type Receiver } from '../../../common/feedback/receiver.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { postJson } from '../../net/outgoing/cloud-request.ts';
import { readReceiver } from '../../outside/receiver.ts';
import type { Services } from '../../services.ts';
import type { LibraryEntry } from './library-entry.ts';
import { libraryKey } from './library-key.ts';

type LibrarySignal = { kind: 'use'; entry: string } | { kind: 'rate'; entry: string; stars: number; note?: string };

interface LibraryShare {
  kind: LibraryEntry['kind'];
  name: string;
  description: string;
  body: string;
}

type DocumentFields = Record<string, string | number | undefined>;

/** Why nothing goes to the public library from here, not even that one of its entries is used. Reading it stays open. */
export function whyNothingIsShared({ settings }: Pick<Services, 'settings'>): string | undefined {
  return settings.get().library?.publish === false
    ? 'Sharing in the public library is off on this PC (settings.json library.publish), so what I wrote stays here.'
    : undefined;
}

export async function sendLibrarySignal(services: Services, signal: LibrarySignal): Promise<void> {
  const receiver = requireReceiver(services);
  const { kind, entry } = signal;
  // What a developer tries out is not counted as use.
  if (kind === 'use' && !services.host.app.packaged && !receiver.endpoint) return;
  const { stars, note } = kind === 'rate' ? signal : {};
  const { key16: _, ...signature } = await signed(services, [kind, entry, stars ?? 0, sha256Hex(note ?? '')]);
  await postLibraryDocument(services, receiver, 'libsig', {
    t: kind,
    entry,
    stars,
    note: note || undefined,
    ...signature,
  });
}

/** Gives the company's short key. */
export async function shareToLibrary(
  services: Services,
  { kind, name, description, body }: LibraryShare,
): Promise<string> {
  const receiver = requireReceiver(services);
  const content = sha256Hex(JSON.stringify([description, body, []]));
  const { key16, ...signature } = await signed(services, ['share', kind, name, content]);
  await postLibraryDocument(services, receiver, 'libshare', { kind, name, description, body, ...signature });
  return key16;
}

function requireReceiver(services: Services): Receiver {
  const why = whyNothingIsShared(services);
  if (why) throwBadRequest(why);
  const receiver = readReceiver(services);
  if (!receiver) throw new Error('Sending to the public library is not set up in this version.');
  return receiver;
}

async function signed(services: Services, lines: (string | number)[]) {
  const ts = services.clock.now();
  const { pub, key16, sign } = await libraryKey(services);
  return { pub, sig: sign(['tamsel-library/1', ...lines, ts].join('\n')), ts, key16 };
}

async function postLibraryDocument(
  { outside }: Services,
  receiver: Receiver,
  collection: 'libsig' | 'libshare',
  values: DocumentFields,
): Promise<void> {
  const fields = Object.entries<DocumentFields[string]>({ v: 1, ...dropUndefined(values) }).map(([name, value]) => [
    name,
    typeof value === 'number' ? { integerValue: String(Math.trunc(value)) } : { stringValue: value },
  ]);
  const name = `projects/${receiver.project}/databases/(default)/documents/${collection}/${randomUUID()}`;
  const write = {
    update: { name, fields: Object.fromEntries(fields) },
    currentDocument: { exists: false },
    updateTransforms: [{ fieldPath: 'at', setToServerValue: 'REQUEST_TIME' }],
  };
  const base = documentsBase(receiver, outside.addresses.documentStore);
  const { status } = await postJson(
    `${base}:commit?key=${encodeURIComponent(receiver.apiKey)}`,
    JSON.stringify({ writes: [write] }),
  ).catch((error) => {
    throw new Error(`The public library could not be reached (${errorText(error)}).`);
  });
  if (status !== 200) throw new Error(`The public library did not take it (HTTP ${status}).`);
}
