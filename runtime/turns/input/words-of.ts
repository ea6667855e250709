// Whose words stand behind what sets an agent to work, read from where it came from.
import { originScheduleId } from '../../../common/origin.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { isNewsFor, readSeqOf, unreadTest } from '../../org/agent-texts/unread.ts';
import { addressedSeqs } from '../../org/delivery/addressed-marks.ts';
import type { Services } from '../../services.ts';
import { ScheduleStore } from '../../tasks/schedules/schedule-store.ts';
import type { Unsigned, WakeRequest } from '../../tasks/wakes/wake.ts';
import { behindTask } from '../../visibility/behind-task.ts';
import { isMailSender, sendersOf } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import {
  joinedWords,
  nobodysWords,
  ownersAnswers,
  type WhoseWords,
  wordsFor,
  wordsOfRecord,
} from '../../visibility/whose-words.ts';
import { answeredBy, answeredIn } from './answered-line.ts';
import { othersIn, speakersOf } from './speakers.ts';

type Needs = Pick<Services, 'log' | 'db' | 'kv' | 'runs' | 'chats'>;

const turnsLookedAt = 50;
const linesLookedAt = 200;

export function wordsOfLine(services: Pick<Services, 'db' | 'runs' | 'chats'>, line: Message): WhoseWords {
  const { colleagues } = speakersOf(services, '', [line]);
  if (colleagues.length > 0) return wordsFor(colleagues, line.seq);
  return ownersAnswers(answeredBy(services, line), line.seq);
}

/** For what goes on with a turn's work. A turn that this PC doesn't know may have been anybody's. */
export function wordsOfTurn(services: Pick<Services, 'runs'>, runId: string | undefined): WhoseWords {
  if (!runId || !services.runs.get(runId)) return nobodysWords;
  const people = colleaguesBehind(services, runId);
  return people.length > 0 ? wordsFor(people) : ownersAnswers(answeredIn(services, runId));
}

/** For news that tell of these tasks. */
export function wordsOfTasks(...tasks: readonly [Task, ...Task[]]): WhoseWords {
  return wordsOfRecord(recordOf(tasks));
}

function recordOf(tasks: readonly Task[]) {
  return { behind: tasks.flatMap(behindTask), answers: tasks.flatMap(({ ledger }) => ledger.answers ?? []) };
}

/** Of all of them; nobody's when there is none. */
export function wordsOfLines(services: Pick<Services, 'db' | 'runs' | 'chats'>, lines: readonly Message[]): WhoseWords {
  const [first = nobodysWords, ...more] = lines.map((line) => wordsOfLine(services, line));
  return joinedWords(first, ...more);
}

/**
 * For a chat that an agent is to look into again: of the lines that wait there for it. Where none does, for whom it worked
 * there last, and before its first turn, everybody's.
 */
export function wordsOfChat(services: Needs, agentId: string, chatId: string): WhoseWords {
  const unread = unreadNews(services, agentId, chatId);
  if (unread.length > 0) return wordsOfMeant(services, agentId, chatId) ?? wordsOfLines(services, unread);
  const turns = services.runs.listTopLevel(agentId, turnsLookedAt);
  const last = turns.find(({ conversationId }) => conversationId === chatId);
  return last ? wordsOfTurn(services, last.id) : wordsFor(othersIn(services, chatId));
}

/** Of the lines that wait there and were meant for the agent; nothing when none was. */
export function wordsOfMeant(services: Needs, agentId: string, chatId: string): WhoseWords | undefined {
  const addressed = addressedSeqs(services, agentId, chatId);
  const meant = unreadNews(services, agentId, chatId).filter(({ seq }) => addressed.has(seq));
  return meant.length > 0 ? wordsOfLines(services, meant) : undefined;
}

function unreadNews(services: Pick<Services, 'kv' | 'chats'>, agentId: string, chatId: string): Message[] {
  const afterSeq = readSeqOf(services, agentId, chatId);
  const lines = services.chats.messages(chatId, { afterSeq, limit: linesLookedAt });
  return lines.filter((line) => isNewsFor(agentId, line)).filter(unreadTest(services, agentId, chatId));
}

/** One from an older version, here or on another PC, gets its source from whatever made it. */
export function signedWake<Some extends Unsigned<WakeRequest>>(services: Services, wake: Some) {
  return { ...wake, wokenBy: wake.wokenBy ?? wordsOfMaker(services, wake) };
}

function wordsOfMaker(services: Services, wake: Unsigned<WakeRequest>): WhoseWords {
  const { agentId, origin, taskId, conversationId, note = '' } = wake;
  if (origin && isMailSender(origin.source)) return wordsFor(sendersOf(origin));
  const schedule = new ScheduleStore(services.db).get(originScheduleId(origin) ?? '');
  if (schedule) return wordsOfRecord(schedule.payload);
  // What told of several tasks named them in its note alone.
  const named = [taskId ?? '', ...Array.from(note.matchAll(taskIdInNote), ([, id = '']) => id)];
  const [task, ...more] = named.flatMap((id) => services.tasks.repo.get(id) ?? []);
  if (task) return wordsOfTasks(task, ...more);
  return conversationId && services.chats.get(conversationId)
    ? wordsOfChat(services, agentId, conversationId)
    : wordsFor([]);
}

const taskIdInNote = /" \(([\w.-]+)\)/g;

/**
 * News of several tasks at once, for each set of people who are behind some: else one of a colleague's would take the
 * owner's rights from all, or get them.
 */
export function byPeople<Work extends Task>(tasks: readonly Work[]) {
  const keyOf = (task: Task) => behindTask(task).sort().join(':');
  return [...new Set(tasks.map(keyOf))].map((key) => {
    const theirs = tasks.filter((task) => keyOf(task) === key);
    return { key, tasks: theirs, wokenBy: wordsOfRecord(recordOf(theirs)) };
  });
}
