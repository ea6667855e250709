import { askQuestion } from '../../../../common/tasks/cards/card-texts.ts';
import { Lazy } from '../../controls/lazy.tsx';
import { roomAsks } from '../../conversation/ask-strip/room-asks.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { allTasksRead, taskRecords } from '../../data/tasks/task-store.ts';
import { requestsIn } from '../../data/tasks/waiting-requests.ts';
import { route } from '../../foundation/routes/router.ts';
import { isAskedIn, isAskTodo } from '../../tasks/task-rules.ts';
import { whoAsks } from '../../tasks/task-texts.ts';

const board = new Lazy(() => import('../../tasks/board/task-board.ts'));

type Question = [id: string, text: string];

/** The questions of the screen that was last looked at. */
let known = { screen: '', ids: new Set<string>() };

/** What has come to be asked on this screen while it stood there. Of other screens a notice tells. */
export function newQuestions(): string[] {
  const { view } = route.value;
  const chatId = currentChatId.value ?? '';
  const listed = view === 'tasks' ? listedQuestions() : [];
  if (!listed || !liveDataShown.value || !allTasksRead.value) return [];
  const questions = new Map([...questionsIn(chatId).map(questionOf), ...listed]);
  const screen = `${view} ${chatId}`;
  const isSame = known.screen === screen;
  const news = [...questions].filter(([id]) => isSame && !known.ids.has(id));
  known = { screen, ids: new Set([...(isSame ? known.ids : []), ...questions.keys()]) };
  return news.map(([, text]) => text);
}

/** A question that an agent's line asks is said with the line. */
function questionsIn(chatId: string): TaskRecord[] {
  const asked = chatsById.get(chatId)?.task ? roomAsks(chatId).filter((ask) => !isAskedIn(ask, chatId)) : [];
  return [...requestsIn(chatId), ...asked];
}

/** Nothing until the list's code is here. */
function listedQuestions(): Question[] | undefined {
  const code = board.get();
  if (!code) return undefined;
  const cards = code.waitingCards.value.map(
    ({ askId, key, from, question }): Question => [askId ?? key, saying(from, question)],
  );
  const asks = code.idsInSection('needs').flatMap((id) => taskRecords.get(id) ?? []);
  return [...cards, ...asks.filter(isAskTodo).map(questionOf)];
}

function questionOf(ask: TaskRecord): Question {
  return [ask.id, saying([ask.createdBy], askQuestion(ask))];
}

function saying(from: readonly string[], question: string): string {
  return `${whoAsks(from)}: ${question}`;
}
