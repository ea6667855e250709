// The ledger and the journal hold copies of chat lines. What is deleted in a chat must not live on in them.
import { isAgentTextLine } from '../../../common/chats/line-rules.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { isWords, type Message } from '../../../common/records/message.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { escapeRegExp } from '../../../common/text/escape.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import { goneQuote } from '../../org/agent-texts/lines/message-text.ts';
import { toldLatelyMs } from '../../org/agent-texts/sections/told-lately-section.ts';
import type { Services } from '../../services.ts';
import { JournalWords } from '../../storage/runs/journal-words.ts';
import { clearSteps, forgetStepsOfChat, forgetStepsWithLine } from '../journal/forget-steps.ts';
import { RunStore } from '../journal/run-store.ts';
import { forgetSessionsWhenIdle } from '../sessions/drop-sessions.ts';
import { type ContextItem, liveRef, refTarget } from './context-item.ts';
import { forgetItems } from './forgetting.ts';
import { originalOf, withArguments } from './original.ts';
import { readLedgerEntry } from './read-entry.ts';
import { itemTitle } from './record/item-title.ts';
import { allThreads, type ThreadStore } from './thread-store.ts';

/** The prompt's sections quote at least so much of a line. */
const quotedChars = 40;

/** In a text printed as JSON, a line break stands before it as a letter. */
const namedItem = /(?:\\n|(?<!\w))([mtsrafc]\d+)(?!\w)/g;

/** An agent that takes its own line back still knows what it had said. */
export function* forgetLine(services: Services, line: Message, by: string): Turns<void> {
  const { id, conversationId, createdAt, runId, authorId } = line;
  const said = line.body.trim();
  const isByAgent = isAgentTextLine(line);
  const echoes = services.chats.messageStore.echoesOf(line);
  const edits = echoes.filter(({ meta }) => meta.status?.details?.edited === id);
  const shows = linesTest([line], '(?! ·)');
  const showsEdit = linesTest(edits);
  const quotes = linesTest(echoes, `(?![^\\n]*${escapeRegExp(goneQuote)})`);
  const readers = isWords(line) ? quotedTo(services, conversationId, isByAgent, createdAt) : [];
  const start = firstChars(oneLine(said), quotedChars);
  const isTakenBack = isByAgent && by === authorId;
  for (const store of allThreads(services)) {
    const changed = new Set<string>();
    const forget = (items: ContextItem[]) => forgetCopies(services, store, items, changed);
    const text = (item: ContextItem) => textOf(services, store, item);
    // Nobody knows any more how an edited line read before.
    const isQuote = (item: ContextItem) =>
      line.editedAt ? readers.includes(store.agentId) : start !== '' && text(item).includes(start);
    const isOwn = isByAgent && !isTakenBack && store.agentId === authorId && said !== '';
    forget(store.withRef(`msg:${id}`));
    for (const places of store.placesSince(createdAt)) {
      const items = store.withRef(liveRef, places).filter(isQuote);
      let unquoted = false;
      for (const item of store.itemsWith(headerStart(conversationId), places)) {
        const held = text(item);
        if (shows(held) || showsEdit(held) || (item.kind === 'tool' && quotes(held))) items.push(item);
        else if (quotes(held) && dropQuote(store, item)) {
          changed.add(item.itemId);
          unquoted = true;
        }
      }
      if (isOwn && runId) items.push(...store.ofRun(runId, places).filter((item) => text(item).includes(said)));
      forget(items);
      if (unquoted) forgetSessionsWhenIdle(services, store.agentId);
      yield;
    }
    yield* forgetShown(services, store, createdAt, changed);
  }
  for (const agentId of readers) forgetSessionsWhenIdle(services, agentId);
  yield* forgetStepsWithLine(services, line, {
    shows: (text) => shows(text) || showsEdit(text) || quotes(text),
    isOwn: isByAgent && !isTakenBack,
  });
}

/** `readers`: those to whom its lines were quoted, since the chat itself cannot tell any more. */
export function* forgetChat(services: Services, chat: Conversation, readers: string[]): Turns<void> {
  const { id, createdAt } = chat;
  for (const agentId of readers) forgetSessionsWhenIdle(services, agentId);
  for (const store of allThreads(services)) {
    const changed = new Set<string>();
    const isShown = (item: ContextItem) => textOf(services, store, item).includes(headerStart(id));
    for (const places of store.placesSince(createdAt)) {
      const own = store.ofTurnsIn(id, places).filter((item) => refTarget(item, 'msg') === undefined);
      const shown = store.itemsWith(headerStart(id), places).filter(isShown);
      const quotes = readers.includes(store.agentId) ? store.withRef(liveRef, places) : [];
      forgetCopies(services, store, [...store.ofLinesIn(id, places), ...own, ...shown, ...quotes], changed);
      yield;
    }
    yield* forgetShown(services, store, createdAt, changed);
  }
  yield* forgetStepsOfChat(services, chat);
}

/**
 * Whose prompt may have quoted a line: that of its chat's members does, and for a while everybody's says what an agent
 * told a person. An engine's own session keeps it.
 */
export function quotedTo(
  { db, chats }: Services,
  chatId: string,
  isByAgent: boolean,
  from: number,
  to = from,
): string[] {
  const members = chats.conversationStore.members(chatId, true);
  const isTold = isByAgent && members.some(({ kind }) => kind === 'human');
  const atWork = new RunStore(db).agentsAtWork(from, to + toldLatelyMs);
  return atWork.filter((agentId) => isTold || members.some(({ memberId }) => memberId === agentId));
}

/** The calls in which the agent looked at its context, or folded it, repeat the words of the items they name. */
function* forgetShown(services: Services, store: ThreadStore, since: number, changed: Set<string>): Turns<void> {
  const names = (item: ContextItem) =>
    [...textOf(services, store, item).matchAll(namedItem)].some(([, itemId = '']) => changed.has(itemId));
  // What names such a call repeats it too.
  for (let known = 0; known < changed.size; ) {
    known = changed.size;
    for (const places of store.placesSince(since)) {
      forgetCopies(services, store, store.contextCalls(places).filter(names), changed);
      yield;
    }
  }
}

/** Adds them to those that have `changed`. */
function forgetCopies(
  services: Services,
  store: ThreadStore,
  items: readonly ContextItem[],
  changed: Set<string>,
): void {
  const journal = new JournalWords(services.db);
  for (const item of items) {
    clearSteps(services, journal.step(refTarget(item, 'item') ?? ''));
    changed.add(item.itemId);
  }
  forgetItems(services, store, [...items]);
}

function headerStart(chatId: string): string {
  return `[${chatId} `;
}

/** Whether a text shows one of these lines below its header, which `then` follows. */
function linesTest(lines: readonly Message[], then = ''): (text: string) => boolean {
  const [first] = lines;
  if (!first) return () => false;
  const seqs = lines.map(({ seq }) => seq).join('|');
  const chatId = escapeRegExp(first.conversationId);
  const header = new RegExp(`\\[${chatId} [^\\]\\n]*#(?:${seqs})(?: · [^\\]\\n]*)?\\]${then}`);
  return (text) => header.test(text);
}

function dropQuote(store: ThreadStore, item: ContextItem): boolean {
  const { text = '', ...wording } = store.wording(item.itemId);
  const rest = text.replace(/\(reply to [^\n]*\)$/m, goneQuote);
  if (rest === text) return false;
  store.saveWording(item.itemId, { ...wording, text: rest });
  store.update({ ...item, title: itemTitle(rest) });
  return true;
}

function textOf(services: Services, store: ThreadStore, item: ContextItem): string {
  const entry = readLedgerEntry(services, store, item);
  return `${entry.quotes ?? ''}\n${withArguments(originalOf(services, entry))}`;
}
