import { asObject, isPlainObject } from '../../../../common/json.ts';
import { withLineBack } from '../../data/drafts/draft.ts';
import { draftOf, flushDraft, restoreDrafts, updateDraft } from '../../data/drafts/drafts.ts';
import { isStored as isStoredFile } from '../../data/files/held-recording.ts';
import { isSending, isSettled } from '../../data/lines/line.ts';
import { findLine, putLine, removeLine } from '../../data/lines/lines-store.ts';
import { outgoing } from '../../data/lines/take-back.ts';
import { Outbox } from '../../data/storage/outbox.ts';
import type { Outcome } from '../../data/storage/outbox-delivery.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure, RpcError } from '../../foundation/link/rpc-error.ts';
import type { EarlierEntry } from './earlier-entry.ts';
import { localLine, type OutboxEntry, sendParams } from './outbox-entry.ts';
import { type StoredPress, waitingPresses } from './stored-press.ts';

const messageOutbox = new Outbox<StoredEntry>({
  prefix: 'chat:',
  key: ({ id }) => id,
  at: ({ at }) => at,
  valid: isStoredEntry,
});

const delivery = messageOutbox.delivery(
  async (stored) => ('call' in stored ? (await presses()).deliverPress(stored) : deliverEntry(await lineOf(stored))),
  { list: listEntries },
);

const presses = () => import('./waiting-presses.ts');

async function lineOf(stored: Exclude<StoredEntry, StoredPress>): Promise<OutboxEntry> {
  return 'params' in stored ? (await import('./earlier-entry.ts')).fromEarlier(stored) : stored;
}

const recordings = () => import('../../voice/takes/line-recordings.ts');

/** No line waits for code that cannot be loaded. */
const tellTyped = () => import('./typed-answers.ts').then((typed) => typed.tellTyped()).catch(() => {});

/** The entries whose local lines this page shows. */
const shown = new Map<string, OutboxEntry>();

/** What mini-apps left behind. */
const sendAppStates = () => import('../mini-apps/app-states.ts').then((kept) => kept.sendAppStates()).catch(() => {});

/**
 * Shows the line at once, and keeps it until the runtime has stored or refused it. It survives a reload from the
 * moment of the call. True when the delivery that followed stored it.
 */
export async function queueMessage(entry: OutboxEntry): Promise<boolean> {
  showLocalLine(entry, rpc.isOpen ? undefined : 'waiting');
  void messageOutbox.put(entry);
  await giveRecordings(entry);
  if (!rpc.isOpen) return false;
  await delivery.run();
  return isStored(entry);
}

/** Where presses wait too, and what sends all that waits. */
export { delivery as waitingDelivery, messageOutbox, shown as waitingLines };

/** Takes up what an earlier page left behind: its drafts first, since a refused line joins them. */
export async function startOutbox(): Promise<void> {
  await restoreDrafts();
  void tellTyped();
  void sendAppStates();
  outgoing.takeBack = (id) => void takeBack(id);
  for (const stored of await messageOutbox.list()) {
    if ('call' in stored) {
      await presses().then(
        (code) => code.showPress(stored),
        () => {},
      );
      continue;
    }
    const entry = await lineOf(stored);
    if (entry.takenBack) continue;
    showLocalLine(entry, 'waiting');
    await giveRecordings(entry);
  }
  delivery.start();
  if (rpc.isOpen) await delivery.run();
}

async function listEntries() {
  const entries = await messageOutbox.list();
  // Another tab has delivered these, or taken them back.
  const waiting = new Set(entries.flatMap((entry) => ('takenBack' in entry ? [] : entry.id)));
  for (const entry of shown.values()) if (!waiting.has(entry.id)) dropLocalLine(entry);
  for (const { id } of waitingPresses.list.peek()) if (!waiting.has(id)) waitingPresses.delete(id);
  return entries;
}

/** A line that waits goes back into the composer. */
async function takeBack(id: string): Promise<void> {
  const entry = shown.get(id);
  if (!entry || isStored(entry)) return;
  // Newer than the record that a delivery may have in hand.
  void messageOutbox.put({ ...entry, attachments: [], takenBack: true, at: Math.max(Date.now(), entry.at + 1) });
  intoComposer(entry);
  if (holdsRecordings(entry)) (await recordings()).takeRecordingsBack(entry, false);
  dropLocalLine(entry);
  if (rpc.isOpen) await delivery.run();
}

function intoComposer(entry: OutboxEntry): void {
  const { conversationId, secrets = [] } = entry;
  updateDraft(conversationId, withLineBack(draftOf(conversationId), { ...entry, secrets }));
  flushDraft(conversationId);
}

async function deleteSent({ id }: OutboxEntry): Promise<Outcome> {
  try {
    await rpc.call('messages.delete', { id });
  } catch (error) {
    if (!isRefusal(error)) return holdEntries();
  }
  return 'sent';
}

async function deliverEntry(entry: OutboxEntry): Promise<Outcome> {
  if (entry.takenBack) return deleteSent(entry);
  try {
    if (!isStored(entry)) {
      showLocalLine(entry);
      await tellTyped();
      const stored = await rpc.call('messages.send', sendParams(await uploaded(entry)));
      if (!isStored(entry)) putLine(stored, { create: true });
    }
  } catch (error) {
    if (!isStored(entry)) return isRefusal(error) ? refuseEntry(entry, error) : holdEntries();
  }
  if (holdsRecordings(entry)) await (await recordings()).dropRecordings(entry);
  if (shown.has(entry.id))
    import('./keys-saved-notice.ts').then(
      (notice) => notice.keysSaved(entry),
      () => {},
    );
  dropLocalLine(entry);
  return 'sent';
}

/** A failure that is not the runtime's answer counts only while the link is open. */
function isRefusal(error: unknown): boolean {
  return error instanceof RpcError ? !isPassingFailure(error) : rpc.isOpen;
}

/** Lines never overtake each other, so all wait with the first. */
function holdEntries(): Outcome {
  for (const entry of shown.values()) showLocalLine(entry, 'waiting');
  return 'waiting';
}

/** The composer, which has shown them until now, does so no more. */
async function giveRecordings(entry: OutboxEntry): Promise<void> {
  if (holdsRecordings(entry)) await (await recordings()).giveRecordings(entry);
}

function holdsRecordings({ attachments }: OutboxEntry): boolean {
  return !attachments.every(isStoredFile);
}

async function uploaded(entry: OutboxEntry): Promise<OutboxEntry> {
  if (!holdsRecordings(entry)) return entry;
  return { ...entry, attachments: await (await recordings()).uploadRecordings(entry) };
}

async function refuseEntry(entry: OutboxEntry, error: unknown): Promise<Outcome> {
  await (await import('./refused-line.ts')).giveBack(entry, error, intoComposer);
  dropLocalLine(entry);
  return 'refused';
}

function isStored({ conversationId, id }: OutboxEntry): boolean {
  const line = findLine(conversationId, id);
  return line !== undefined && isSettled(line);
}

function showLocalLine(entry: OutboxEntry, pending?: 'waiting'): void {
  if (isStored(entry)) return;
  shown.set(entry.id, entry);
  putLine(localLine(entry, pending), { create: true });
}

function dropLocalLine({ conversationId, id }: OutboxEntry): void {
  shown.delete(id);
  const line = findLine(conversationId, id);
  if (line && isSending(line)) removeLine(conversationId, id);
}

/** What waits for the runtime: all that the person does goes out in its order. */
type StoredEntry = OutboxEntry | EarlierEntry | StoredPress;

function isStoredEntry(value: unknown): value is StoredEntry {
  const { id, at, call, conversationId, params, draft, body, text, attachments, mentions } = asObject(value);
  if (typeof id !== 'string' || typeof at !== 'number') return false;
  if (isPlainObject(call)) return true;
  if (typeof conversationId !== 'string') return false;
  if (params !== undefined) return isPlainObject(params) && isPlainObject(draft);
  return typeof body === 'string' && typeof text === 'string' && Array.isArray(attachments) && Array.isArray(mentions);
}
