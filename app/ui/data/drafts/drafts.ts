import { computed, effect, type Signal, signal, untracked } from '@preact/signals';
import { draftIdOfRest, newDraftId } from '../../../../common/chats/draft-line.ts';
import { draftMark } from '../../../../common/chats/draft-mark.ts';
import { messageLevels } from '../../../../common/chats/line-levels.ts';
import { maxAttachments, maxBodyLength, maxLineSecrets } from '../../../../common/chats/line-limits.ts';
import { pastedIn } from '../../../../common/dictation/pasted-text.ts';
import { asObject, asText } from '../../../../common/json.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import type { UiState } from '../../../../common/records/ui-state.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith, isPassingFailure } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { strand } from '../../foundation/storage/stranded.ts';
import { remapMarks } from '../dictation/move-marks.ts';
import { isStored } from '../files/held-recording.ts';
import { linesOf } from '../lines/lines-store.ts';
import type { Outcome } from '../storage/outbox-delivery.ts';
import { readWidgetDraft, writeWidgetDraft } from '../storage/widget-drafts.ts';
import { type Draft, emptyDraft, hasContent, type SavedDraft } from './draft.ts';
import { type DraftSave, draftOutbox } from './draft-outbox.ts';
import { hearOtherTabs, tellOtherTabs } from './other-tabs.ts';
import { lineSentElsewhere, restOf, type SharedState, withShared } from './sent-elsewhere.ts';

const saveDelayMs = 600;
const maxKnown = 20;

type Typed = Pick<Draft, 'text' | 'level'>;

interface HeldDraft {
  /** The same on every device that shows it, from its first letter until it is sent or emptied. */
  id?: string;
  draft: Signal<Draft>;
  /** Changed in this browser, and not yet with the runtime: only what is saved follows the runtime's. */
  unsaved: boolean;
  /** When it last changed or was saved. A state that was asked for earlier says nothing about it. */
  changedAt: number;
  /** The marks of what the runtime may hold. It refuses to overwrite another device's unsent line. */
  known: string[];
  /** It refused, or would not keep all of it, so this draft stays in this browser. */
  apart?: boolean;
  shared: readonly SharedState[];
  /** What this page has sent, until the runtime has emptied the draft. */
  sent?: SavedDraft & { draftId: string };
  isWatched?: true;
  timer?: ReturnType<typeof setTimeout>;
  /** The text as it stood before the changes that are not saved yet. */
  textBefore?: string;
  /** The newest save, until it has been delivered. */
  save?: DraftSave;
  /** What was typed, while the composer is lent to another text. */
  stash?: Typed;
}

const drafts = new Map<string, HeldDraft>();

/** When the newest state of the runtime's drafts was asked for. */
let newestState = -Infinity;
/** When the runtime was last asked because a draft had been replaced. */
let followedAt = -Infinity;

/** It keeps none for a colleague: theirs stay in the outbox, and so in their browser. */
const runtimeKeepsDrafts = computed(() => canCall('ui.saveDraft'));

const delivery = draftOutbox.delivery(sendDraft, { list: undeliveredSaves });

/** Read in a view, it follows the draft. */
export function draftOf(chatId: string): Draft {
  return held(chatId).draft.value;
}

/** What is known of spoken words follows a changed text by itself. */
export function updateDraft(chatId: string, changes: Partial<Draft>): void {
  const entry = touch(chatId);
  const old = entry.draft.peek();
  if (!hasContent(old)) entry.id = undefined;
  const { text = old.text } = changes;
  const speech = text.trim() ? old.speech : undefined;
  entry.draft.value = { ...old, speech, marks: remapMarks(old.text, text, old.marks), ...changes };
  if (!isLocal(chatId)) entry.timer = setTimeout(() => saveDraftNow(chatId), saveDelayMs);
}

/** What is sent of the draft takes its own id from this one. */
export function draftIdOf(chatId: string): string {
  const entry = held(chatId);
  entry.id ??= newDraftId();
  return entry.id;
}

export function setReplyTo(chatId: string, replyTo: string | undefined): void {
  const { draft } = held(chatId);
  draft.value = { ...draft.peek(), replyTo };
  keepPicks(chatId);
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

export async function flushDraft(chatId: string): Promise<void> {
  if (drafts.get(chatId)?.timer) await saveDraftNow(chatId);
}

async function flushDrafts(): Promise<void> {
  await Promise.all([...drafts.keys()].map(flushDraft));
}

/** Empties the composer, and saves nothing. */
function clearDraft(chatId: string): void {
  const entry = touch(chatId);
  entry.draft.value = emptyDraft;
  entry.id = undefined;
}

/** Somebody has deleted the chat. The person takes what they had typed there from a notice. */
export function strandDraft(chatId: string): void {
  const entry = drafts.get(chatId);
  if (!entry) return;
  strand(ownDraft(entry));
  clearDraft(chatId);
}

/** Its line is on its way. */
export function clearAndSaveDraft(chatId: string): void {
  const entry = held(chatId);
  const sent = entry.apart ? undefined : { ...storedDraft(entry), draftId: draftIdOf(chatId) };
  clearDraft(chatId);
  Object.assign(entry, { sent, shared: [] });
  if (!isLocal(chatId)) void saveDraftNow(chatId);
}

/** In the form in which the runtime gives them. */
export function collectDrafts(): Omit<UiState, 'lastConversationId'> {
  const stored = [...drafts].filter(([id]) => !isLocal(id)).map(([id, entry]) => [id, storedDraft(entry)] as const);
  const saved = stored.filter(([, draft]) => hasContent(draft));
  const filled = <Part extends { length: number }>(part: (draft: SavedDraft) => Part) =>
    Object.fromEntries(saved.filter(([, draft]) => part(draft).length > 0).map(([id, draft]) => [id, part(draft)]));
  return {
    drafts: filled(({ text }) => (text.length > maxBodyLength ? '' : text)),
    secretDrafts: filled(({ secrets }) => secrets),
    draftFiles: filled(({ attachments }) => attachments),
    draftIds: Object.fromEntries(saved.map(([id]) => [id, draftIdOf(id)])),
  };
}

/** A saved draft that the runtime no longer lists was sent or cleared on another device. */
export function applyServerDrafts(
  { drafts: texts, draftFiles = {}, secretDrafts = {}, draftIds = {} }: UiState,
  askedAt = Infinity,
): void {
  // A load takes its time, and a newer state may have come meanwhile.
  if (askedAt < newestState) return;
  if (askedAt !== Infinity) newestState = askedAt;
  for (const id of new Set([...drafts.keys(), ...Object.keys({ ...texts, ...draftFiles, ...secretDrafts })])) {
    const entry = held(id);
    if (isLocal(id) || entry.unsaved || entry.changedAt >= askedAt) continue;
    const saved = { text: texts[id] ?? '', attachments: draftFiles[id] ?? [], secrets: secretDrafts[id] ?? [] };
    entry.known = [draftMark(saved)];
    if (JSON.stringify(storedDraft(entry)) !== JSON.stringify(saved)) putDraft(id, saved, draftIds[id]);
    entry.id = draftIds[id];
    // Another device had added to what was sent here.
    const { sent } = entry;
    entry.sent = undefined;
    const added = sent && restOf(saved, sent);
    if (added) updateToRest(id, added, sent, sent.draftId);
  }
}

/** A device has saved, sent or emptied a draft. */
export async function followServerDrafts(): Promise<void> {
  const askedAt = performance.now();
  followedAt = askedAt;
  applyServerDrafts(await rpc.call('ui.state'), askedAt);
}

/** What a sleeping phone was told has not arrived. Not every phone gives the page the focus when its person is back. */
function followOnReturn(): void {
  if (rpc.isOpen && runtimeKeepsDrafts.peek()) followServerDrafts().catch(() => {});
}

/** Takes up the drafts that an earlier page could not deliver, and from then on saves when the page goes. */
export async function restoreDrafts(): Promise<void> {
  addEventListener('pagehide', () => {
    void flushDrafts();
    tellOtherTabs({ left: true });
  });
  document.addEventListener('visibilitychange', () => void (document.hidden ? flushDrafts() : followOnReturn()));
  desktopApi?.onPrepareRestart?.(flushDrafts);
  addEventListener('focus', followOnReturn);
  hearOtherTabs({
    // Where two tabs have come to differ, each keeps its own text.
    saved(save, textBefore) {
      if (ownDraft(held(save.conversationId)).text === textBefore) takeSave(save);
    },
    settled({ conversationId, at }) {
      const entry = held(conversationId);
      if (entry.save?.at !== at) return;
      // Another tab has delivered it, and the next save of this one replaces it.
      entry.known = [...entry.known, draftMark(entry.save)].slice(-maxKnown);
      const missedState = followedAt > entry.changedAt;
      settle(entry);
      if (missedState) followServerDrafts().catch(() => {});
    },
    left: () => rpc.isOpen && delivery.run(),
  });
  delivery.start();
  for (const save of await draftOutbox.list()) if (!held(save.conversationId).unsaved) takeSave(save);
  runtimeKeepsDrafts.subscribe((keeps) => keeps && rpc.isOpen && delivery.run());
}

/** The page that made the save may be gone before the runtime has it, so this one delivers it too. */
function takeSave(save: DraftSave): void {
  const entry = held(save.conversationId);
  const { text, attachments, secrets = [], draftId: id, before = entry.known, shared = entry.shared } = save;
  putDraft(save.conversationId, { text, attachments, secrets }, id);
  // Words that were sent here may be in it again: their line was refused.
  Object.assign(entry, {
    id,
    unsaved: true,
    changedAt: performance.now(),
    save,
    apart: false,
    shared,
    sent: undefined,
  });
  watchLines(save.conversationId, entry);
  // It may have arrived, though its page never heard so.
  entry.known = [...before, draftMark(save)];
}

function putDraft(chatId: string, saved: SavedDraft, draftId: string | undefined): void {
  const entry = held(chatId);
  const old = entry.draft.peek();
  // Another tab may have uploaded a recording that this one still shows as its own.
  const isSaved = ({ name, size }: Attachment) =>
    saved.attachments.some((file) => file.name === name && file.size === size);
  const here = old.attachments.filter((file) => !isStored(file) && !isSaved(file));
  const attachments = [...saved.attachments, ...here];
  if (entry.stash) entry.stash.text = saved.text;
  else {
    const places = pastedIn(saved.text, readWidgetDraft(pastedKey(chatId)));
    const pasted = places.map(({ start, end }) => saved.text.slice(start, end));
    const kept = asObject(readWidgetDraft(picksKey(chatId)));
    const isSame = draftId !== undefined && kept.draftId === draftId;
    const level = (isSame && messageLevels.find((one) => one === kept.level)) || old.level;
    const replyTo = isSame ? asText(kept.replyTo) || undefined : old.replyTo;
    entry.draft.value = { ...old, ...saved, attachments, pasted, level, replyTo, marks: undefined, speech: undefined };
  }
}

/** The call goes out before anything is awaited, so that it still leaves a page that is closing. */
async function saveDraftNow(chatId: string): Promise<void> {
  const entry = held(chatId);
  clearTimeout(entry.timer);
  entry.timer = undefined;
  const save = { ...saveParams(chatId), at: Date.now(), before: entry.known, shared: entry.shared };
  entry.save = save;
  const pasted = pastedIn(save.text, entry.draft.peek().pasted);
  writeWidgetDraft(pastedKey(chatId), pasted.length > 0 ? pasted : undefined);
  keepPicks(chatId);
  void draftOutbox.put(save);
  tellOtherTabs({ save, textBefore: entry.textBefore });
  entry.textBefore = undefined;
  if (!rpc.isOpen || !runtimeKeepsDrafts.peek()) return;
  if ((await sendDraft(save)) !== 'waiting') await draftOutbox.remove(chatId, save.at);
  else if (entry.save === save && rpc.isOpen) await delivery.run();
}

/** A save that has left the outbox was delivered by another tab. */
async function undeliveredSaves(): Promise<DraftSave[]> {
  if (!runtimeKeepsDrafts.peek()) return [];
  const waiting = new Set((await draftOutbox.list()).map(({ conversationId }) => conversationId));
  return [...drafts].flatMap(([id, { save, timer, apart }]) =>
    save && !timer && !apart && waiting.has(id) ? save : [],
  );
}

/** Marks the draft as this page's own, just before it changes. */
function touch(chatId: string): HeldDraft {
  const entry = held(chatId);
  clearTimeout(entry.timer);
  entry.timer = undefined;
  if (!entry.unsaved) entry.shared = withShared(entry.shared, chatId, storedDraft(entry));
  watchLines(chatId, entry);
  Object.assign(entry, { unsaved: true, changedAt: performance.now(), apart: false });
  entry.textBefore ??= ownDraft(entry).text;
  return entry;
}

function saveParams(conversationId: string): Omit<DraftSave, 'at'> {
  const { secrets, ...words } = storedDraft(held(conversationId));
  return { conversationId, ...words, draftId: draftIdOf(conversationId), ...(secrets.length > 0 && { secrets }) };
}

/** Sends the draft as it is now, not as it was saved. */
async function sendDraft(save: DraftSave): Promise<Outcome> {
  const { conversationId } = save;
  const entry = held(conversationId);
  const params = saveParams(conversationId);
  if (!isKeptWhole(params)) {
    entry.apart = true;
    return 'waiting';
  }
  const mark = draftMark(params);
  // Until the answer comes, nobody knows which of them the runtime holds.
  entry.known = [...entry.known, mark].slice(-maxKnown);
  entry.shared = withShared(entry.shared, conversationId, params);
  const outcome = await rpc.call('ui.saveDraft', { ...params, before: entry.known }).then(
    (): Outcome => 'sent',
    (error): Outcome => {
      if (isPassingFailure(error)) return 'waiting';
      // Its chat is gone.
      if (failedWith(error, 'not_found')) strandDraft(conversationId);
      // What the runtime would put in its place is older than what the person has typed.
      entry.apart = hasContent(ownDraft(entry));
      return entry.apart ? 'waiting' : 'refused';
    },
  );
  // A newer save stands under the same key, and must not be removed in this one's place.
  if (outcome === 'waiting' || entry.save !== save) return 'waiting';
  if (outcome === 'sent') Object.assign(entry, { known: [mark], sent: undefined });
  settle(entry);
  // The runtime holds what another tab or device has saved.
  if (entry.sent || outcome === 'refused') followServerDrafts().catch(() => {});
  tellOtherTabs({ settled: { conversationId, at: save.at } });
  return outcome;
}

/** What the runtime would cut or refuse is not lost by a reload, and comes back from no device shortened. */
function isKeptWhole({ text, attachments, secrets = [] }: Omit<DraftSave, 'at'>): boolean {
  return text.length <= maxBodyLength && attachments.length <= maxAttachments && secrets.length <= maxLineSecrets;
}

/** From the first change on, for as long as the page lives. */
function watchLines(chatId: string, entry: HeldDraft): void {
  if (isLocal(chatId) || entry.isWatched) return;
  entry.isWatched = true;
  const sentHere = new Set<string>();
  effect(() => {
    const lines = linesOf(chatId);
    untracked(() => {
      const sent = lineSentElsewhere(lines, entry, sentHere);
      const rest = sent && !entry.stash && restOf(entry.draft.peek(), sent);
      if (!rest) return;
      entry.shared = [];
      // The runtime's own state tells of a draft that was sent as it stood.
      if (entry.unsaved || hasContent({ ...emptyDraft, ...rest })) updateToRest(chatId, rest, sent, entry.id);
    });
  });
}

function updateToRest(chatId: string, rest: Partial<Draft>, sent: Pick<Draft, 'text' | 'attachments'>, id?: string) {
  updateDraft(chatId, rest);
  held(chatId).id = id && draftIdOfRest(id, sent);
}

function settle(entry: HeldDraft): void {
  Object.assign(entry, { save: undefined, unsaved: entry.timer !== undefined, changedAt: performance.now() });
}

function ownDraft({ draft, stash }: HeldDraft): Draft {
  return { ...draft.peek(), ...stash };
}

/** Without the recordings that wait in this browser: only their own outbox knows them. */
function storedDraft(entry: HeldDraft): SavedDraft {
  const { text, attachments, secrets } = ownDraft(entry);
  return { text, attachments: attachments.filter(isStored), secrets };
}

/** For the next page, this browser keeps where pasted words stand, and not the words: a key may be among them. */
function pastedKey(chatId: string): string {
  return `pasted.${chatId}`;
}

function keepPicks(chatId: string): void {
  const { level, replyTo } = ownDraft(held(chatId));
  const isPlain = level === 'normal' && !replyTo;
  writeWidgetDraft(picksKey(chatId), isPlain ? undefined : { level, replyTo, draftId: draftIdOf(chatId) });
}

function picksKey(chatId: string): string {
  return `level.${chatId}`;
}

/** The composer of no stored chat. */
function isLocal(chatId: string): boolean {
  return chatId.startsWith('local:');
}

function held(chatId: string): HeldDraft {
  const entry = drafts.get(chatId) ?? {
    draft: signal(emptyDraft),
    unsaved: false,
    changedAt: -1,
    known: [draftMark(emptyDraft)],
    shared: [],
  };
  drafts.set(chatId, entry);
  return entry;
}
