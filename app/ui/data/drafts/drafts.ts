import { computed, type Signal, signal } from '@preact/signals';
import type { UiState } from '../../../../common/records/ui-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { remapMarks } from '../dictation/move-marks.ts';
import type { Outcome } from '../storage/outbox-delivery.ts';
import { type Draft, emptyDraft } from './draft.ts';
import { type DraftSave, draftOutbox } from './draft-outbox.ts';
import { hearOtherTabs, tellOtherTabs } from './other-tabs.ts';

const saveDelayMs = 600;
/** The runtime keeps no longer draft. */
const maxSavedChars = 100_000;

type Typed = Pick<Draft, 'text' | 'level'>;

interface HeldDraft {
  draft: Signal<Draft>;
  /** Changed in this page; only an untouched draft follows the runtime's. */
  touched: boolean;
  timer?: ReturnType<typeof setTimeout>;
  /** The text as it stood before the changes that are not saved yet. */
  textBefore?: string;
  /** The newest save, until it has been delivered. */
  save?: DraftSave;
  /** What was typed, while the composer is lent to another text. */
  stash?: Typed;
}

const drafts = new Map<string, HeldDraft>();

/** It keeps none for a colleague: theirs stay in the outbox, and so in their browser. */
const runtimeKeepsDrafts = computed(() => canCall('ui.saveDraft'));

const delivery = draftOutbox.delivery(sendDraft, { list: undeliveredSaves });

/** Read in a view, it follows the draft. */
export function draftOf(chatId: string): Draft {
  return held(chatId).draft.value;
}

/** Dictation marks follow a changed text by themselves. */
export function updateDraft(chatId: string, changes: Partial<Draft>): void {
  const entry = touch(chatId);
  const old = entry.draft.peek();
  entry.draft.value = { ...old, marks: remapMarks(old.text, changes.text ?? old.text, old.marks), ...changes };
  if (!isLocal(chatId)) entry.timer = setTimeout(() => saveDraftNow(chatId), saveDelayMs);
}

export function setReplyTo(chatId: string, replyTo: string | undefined): void {
  const { draft } = held(chatId);
  draft.value = { ...draft.peek(), replyTo };
}

/** Puts another text into the composer for a while. What was typed stays the draft that is saved. */
export function lendDraft(chatId: string, other: Typed): void {
  const entry = held(chatId);
  const { text, level } = entry.draft.peek();
  entry.stash ??= { text, level };
  updateDraft(chatId, other);
}

export function takeDraftBack(chatId: string): void {
  const entry = held(chatId);
  if (entry.stash) updateDraft(chatId, entry.stash);
  entry.stash = undefined;
}

export function flushDraft(chatId: string): void {
  if (drafts.get(chatId)?.timer) void saveDraftNow(chatId);
}

function flushDrafts(): void {
  for (const chatId of drafts.keys()) flushDraft(chatId);
}

/** Empties the composer, and saves nothing. */
function clearDraft(chatId: string): void {
  touch(chatId).draft.value = emptyDraft;
}

export function clearAndSaveDraft(chatId: string): void {
  clearDraft(chatId);
  if (!isLocal(chatId)) void saveDraftNow(chatId);
}

/** In the form in which the runtime gives them. */
export function collectDrafts(): Omit<UiState, 'lastConversationId'> {
  const saved = [...drafts].filter(([id]) => !isLocal(id)).map(([id, entry]) => [id, ownDraft(entry)] as const);
  const filled = <Part extends { length: number }>(part: (draft: Draft) => Part) =>
    Object.fromEntries(saved.filter(([, draft]) => part(draft).length > 0).map(([id, draft]) => [id, part(draft)]));
  return {
    drafts: filled(({ text }) => (text.length > maxSavedChars ? '' : text)),
    secretDrafts: filled(({ secrets }) => secrets),
    draftFiles: filled(({ attachments }) => attachments),
  };
}

/** An untouched draft that the runtime no longer lists was sent or cleared on another device. */
export function applyServerDrafts({ drafts: texts, draftFiles = {}, secretDrafts = {} }: UiState): void {
  for (const id of new Set([...drafts.keys(), ...Object.keys({ ...texts, ...draftFiles, ...secretDrafts })])) {
    const { draft, touched } = held(id);
    const saved = { text: texts[id] ?? '', attachments: draftFiles[id] ?? [], secrets: secretDrafts[id] ?? [] };
    const { text, attachments, secrets } = draft.peek();
    if (touched || JSON.stringify({ text, attachments, secrets }) === JSON.stringify(saved)) continue;
    draft.value = { ...draft.peek(), ...saved, marks: undefined };
  }
}

/** Takes up the drafts that an earlier page could not deliver, and from then on saves when the page goes. */
export async function restoreDrafts(): Promise<void> {
  addEventListener('pagehide', flushDrafts);
  document.addEventListener('visibilitychange', flushDrafts);
  // Where two tabs have come to differ, each keeps its own text.
  hearOtherTabs((save, textBefore) => ownDraft(held(save.conversationId)).text === textBefore && takeSave(save));
  delivery.start();
  for (const save of await draftOutbox.list()) if (!held(save.conversationId).touched) takeSave(save);
  runtimeKeepsDrafts.subscribe((keeps) => keeps && rpc.isOpen && delivery.run());
}

/** The page that made the save may be gone before the runtime has it, so this one delivers it too. */
function takeSave(save: DraftSave): void {
  const entry = held(save.conversationId);
  const { text, attachments, secrets = [] } = save;
  if (entry.stash) entry.stash.text = text;
  else entry.draft.value = { ...entry.draft.peek(), text, attachments, secrets, marks: undefined, speech: undefined };
  Object.assign(entry, { touched: true, save });
}

/** The call goes out before anything is awaited, so that it still leaves a page that is closing. */
async function saveDraftNow(chatId: string): Promise<void> {
  const entry = held(chatId);
  clearTimeout(entry.timer);
  entry.timer = undefined;
  const save = { ...saveParams(chatId), at: Date.now() };
  entry.save = save;
  void draftOutbox.put(save);
  tellOtherTabs(save, entry.textBefore);
  entry.textBefore = undefined;
  if (!rpc.isOpen || !runtimeKeepsDrafts.peek()) return;
  if ((await sendDraft(save)) !== 'waiting') await draftOutbox.remove(chatId);
  else if (entry.save === save && rpc.isOpen) await delivery.run();
}

/** A save that has left the outbox was delivered by another tab. */
async function undeliveredSaves(): Promise<DraftSave[]> {
  if (!runtimeKeepsDrafts.peek()) return [];
  const waiting = new Set((await draftOutbox.list()).map(({ conversationId }) => conversationId));
  return [...drafts].flatMap(([id, { save, timer }]) => (save && !timer && waiting.has(id) ? save : []));
}

/** Marks the draft as this page's own, just before it changes. */
function touch(chatId: string): HeldDraft {
  const entry = held(chatId);
  clearTimeout(entry.timer);
  entry.timer = undefined;
  entry.touched = true;
  entry.textBefore ??= ownDraft(entry).text;
  return entry;
}

function saveParams(conversationId: string): Omit<DraftSave, 'at'> {
  const { text, attachments, secrets } = ownDraft(held(conversationId));
  return { conversationId, text, attachments, ...(secrets.length > 0 && { secrets }) };
}

/** Sends the draft as it is now, not as it was saved. */
async function sendDraft(save: DraftSave): Promise<Outcome> {
  const outcome = await rpc.call('ui.saveDraft', saveParams(save.conversationId)).then(
    (): Outcome => 'sent',
    (error): Outcome => (isPassingFailure(error) ? 'waiting' : 'refused'),
  );
  const entry = held(save.conversationId);
  // A newer save stands under the same key, and must not be removed in this one's place.
  if (outcome === 'waiting' || entry.save !== save) return 'waiting';
  entry.save = undefined;
  return outcome;
}

function ownDraft({ draft, stash }: HeldDraft): Draft {
  return { ...draft.peek(), ...stash };
}

/** The composer of no stored chat. */
function isLocal(chatId: string): boolean {
  return chatId.startsWith('local:');
}

function held(chatId: string): HeldDraft {
  const entry = drafts.get(chatId) ?? { draft: signal(emptyDraft), touched: false };
  drafts.set(chatId, entry);
  return entry;
}
