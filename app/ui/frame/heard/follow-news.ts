import './heard-line.css';
import { effect } from '@preact/signals';
import { withBlockWords } from '../../../../common/blocks/message/block-words.ts';
import { isCallRecord, showsInPreview } from '../../../../common/chats/call-lines.ts';
import { ownPageMark } from '../../../../common/desktop/own-page.ts';
import { heldStatus } from '../../../../common/org/line-waits.ts';
import { questionOf } from '../../../../common/tasks/cards/card-texts.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { Lazy } from '../../controls/lazy.tsx';
import { roomAsks } from '../../conversation/ask-strip/room-asks.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { hiddenKeys } from '../../data/lines/hidden-keys.ts';
import { isOwnLine, isSettled, type Line, newestSeq } from '../../data/lines/line.ts';
import { brokenOffText, lineSummary } from '../../data/lines/line-preview.ts';
import { linesLoaded, linesOf } from '../../data/lines/lines-store.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { authorName, chatRunAgents } from '../../data/organisation.ts';
import { byId } from '../../data/record-lists.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { allTasksRead, taskRecords } from '../../data/tasks/task-store.ts';
import { requestsIn } from '../../data/tasks/waiting-requests.ts';
import type { Route } from '../../foundation/routes/route.ts';
import { route } from '../../foundation/routes/router.ts';
import { isAskedIn } from '../../tasks/task-rules.ts';
import { whoAsks } from '../../tasks/task-texts.ts';
import { speakableText } from '../../voice/speech-text/speakable-text.ts';
import { liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
import { areaOf, areaTitles } from '../views/areas.ts';

const needsYou = new Lazy(() => import('../../tasks/board/needs-you.ts'));

/** Long enough for a screen reader to take the text, and gone before somebody who looks around finds it. */
const keptMs = 10 * secondMs;
/** Some systems cut a long title, and the mark stands at its end. */
const maxName = 80;

/** Of the chat on screen: how far it is known, and which of its lines are still being written. */
let known = { chatId: '', seq: 0, writing: new Set<string>() };
let atWork = { chatId: '', names: '' };
/** The questions of the screen that was last looked at. */
let asked = { screen: '', ids: new Set<string>() };

const heard = document.createElement('div');
heard.className = 'heard-line';
heard.role = 'status';
heard.ariaAtomic = 'false';
document.body.append(heard);

/**
 * What a screen reader says by itself: where the person is, and what is new there. The lines of a chat are silent
 * themselves, as they change with every piece of an answer.
 */
export function followNews(): void {
  effect(() => void (document.title = windowTitle(route.value)));
  for (const news of [newWork, newLines, newQuestions])
    effect(() => {
      const texts = news();
      if (!isInCall()) for (const text of texts) sayToReader(text);
    });
}

/** There a voice says it. */
function isInCall(): boolean {
  return liveConversation.peek() !== undefined || voiceConversations.peek().length > 0;
}

/** What others have finished writing in the chat on screen since it was opened. */
function newLines(): string[] {
  const chatId = currentChatId.value;
  if (!chatId || !linesLoaded(chatId)) return [];
  const lines = linesOf(chatId).filter(isSettled);
  if (known.chatId !== chatId) known = { chatId, seq: newestSeq(lines), writing: new Set() };
  const { seq, writing } = known;
  known.seq = Math.max(seq, newestSeq(lines));
  const finished = lines.filter((line) => {
    if (line.state !== 'streaming') return writing.delete(line.id) || line.seq > seq;
    writing.add(line.id);
    return false;
  });
  return finished.filter((line) => isNews(line) && !isOwnLine(line) && !isCallRecord(line)).map(spokenLine);
}

/** Most status lines are there to be read up. */
function isNews(line: Line): boolean {
  return showsInPreview(line) || line.meta.status?.type === heldStatus;
}

/** Who has begun to work in the chat on screen. */
function newWork(): string[] {
  const chatId = currentChatId.value ?? '';
  const names = chatRunAgents(chatId).map(authorName).join(', ');
  const isNews = names !== '' && atWork.names === '' && atWork.chatId === chatId;
  atWork = { chatId, names };
  return isNews ? [`${names}: working`] : [];
}

function spokenLine(line: Line): string {
  return `${authorName(line.authorId)}: ${wordsOf(line)}`;
}

function wordsOf(line: Line): string {
  if (line.state === 'failed') return brokenOffText(line);
  if (line.state === 'stopped') return 'Stopped';
  return speakableText(withBlockWords(hiddenKeys(line).masked)) || lineSummary(line, 160);
}

/** What has come to be asked on this screen while it stood there. Of other screens a notice tells. */
function newQuestions(): string[] {
  const { view } = route.value;
  const chatId = currentChatId.value ?? '';
  const listed = view === 'tasks' ? needsYou.get()?.questionsListed() : [];
  if (!listed || !liveDataShown.value || !allTasksRead.value) return [];
  const questions = byId([...questionsIn(chatId).map(questionOf), ...listed]);
  const screen = `${view} ${chatId}`;
  const isSame = asked.screen === screen;
  const news = [...questions.values()].filter(({ id }) => isSame && !asked.ids.has(id));
  asked = { screen, ids: new Set([...(isSame ? asked.ids : []), ...questions.keys()]) };
  return news.map(({ from, question }) => `${whoAsks(from)}: ${question}`);
}

/** A question that an agent's line asks is said with the line. */
function questionsIn(chatId: string): TaskRecord[] {
  const asks = chatsById.get(chatId)?.task ? roomAsks(chatId).filter((ask) => !isAskedIn(ask, chatId)) : [];
  return [...requestsIn(chatId), ...asks];
}

/** Has a screen reader say this, once it has finished what it is saying. */
function sayToReader(text: string): void {
  const words = document.createElement('p');
  words.textContent = text;
  heard.append(words);
  setTimeout(() => words.remove(), keptMs);
}

function windowTitle(route: Route): string {
  return `${cutText(nameOf(route), maxName)} – Tamsel${ownPageMark}`;
}

function nameOf(route: Route): string {
  const task = route.view === 'tasks' && taskRecords.get(route.task ?? '')?.title;
  const chat = chatsById.get(currentChatId.value ?? '');
  const member = route.view === 'team' && (route.agentId ?? route.personId);
  return task || (chat && chatTitle(chat)) || (member && authorName(member)) || areaTitles[areaOf(route)];
}
