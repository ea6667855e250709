import { writtenAt } from '../../../common/chats/written-at.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { holderOf, isOpenTask, openStatuses } from '../../../common/tasks/task-state.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { foldText } from '../../../common/text/fold-text.ts';
import { quoted } from '../../../common/text/wording.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { localDate } from '../../../common/time/local-time.ts';
import { hourLeads } from '../../../common/time/phrases/other-languages.ts';
import {
  onlyTime,
  readTimes,
  type TimePhrase,
  type TimesRead,
  timesNamed,
} from '../../../common/time/phrases/read-times.ts';
import { removeTimePhrase } from '../../../common/time/phrases/remove-time-phrase.ts';
import { partOfDayWords } from '../../../common/time/phrases/words.ts';
import { lineMark } from '../../org/agent-texts/lines/line-header.ts';
import { taskWords } from '../../org/agent-texts/tasks/task-words.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import { assistantOf } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { jsonResult, type ToolCallResult } from '../../tools/tool-result.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { zoneOfWords } from '../zone-of-words.ts';

const linesRead = 200;

const raw = String.raw;
/** "abends", "later", "alle 10", "15時": words of time beyond those that are read. Who wishes a good morning names none. */
const someTime = new RegExp(
  raw`(?<!\p{L}|(?:good|guten?|schonen)\s)(?:${partOfDayWords.join('|')}|later|soon|spater|bald)(?!\p{L})|` +
    raw`(?<!\p{L})(?!a\s)(?:${[...hourLeads].join('|')})[\s-]*\d|\d\s*[h時时點点]`,
  'u',
);
/** "3pm, or rather 5", "a day before the dentist at 3pm" */
const otherTime = /\d|(?<!\p{L})(?:before|after|earlier|vor|nach|vorher|nachher|fruher)(?!\p{L})/u;

interface Placing {
  owner: string;
  at: number;
  questId?: string;
  /** The task that is being changed. */
  taskId?: string;
}

/** A line that names a time, and what was read of it. */
interface TimedLine {
  line: Shown<Message>;
  /** By whose clocks it was read. */
  zone: string;
  times: TimesRead;
}

/**
 * A time stands on a person's list only by their own words, or by their assistant. Gives the lines that the agent read it
 * from where nothing else confirms its reading.
 */
export function personTimeCheck(context: ToolContext, placing: Placing): Shown<Message>[] {
  const { services, agent } = context;
  const { owner, at } = placing;
  if (!isHumanId(owner)) {
    throwBadRequest(
      "My work and my colleagues' start now; a time belongs to the person's day, or it is a date the world sets – that goes into notes with its source.",
    );
  }
  if (assistantOf(services, owner)?.id === agent.id) return [];

  const wording = taskWords(services, agent.id, personZone(services));
  const named = timedLines(context, owner, at);
  if (named.length === 0) {
    throwBadRequest(
      'A time on their list comes from their words or their assistant; my suggestion goes into the notes.',
    );
  }
  const phrases = named.flatMap(({ times: { sure, offered } }) => (sure ? [sure] : offered));
  const match = phrases.find((phrase) => isAt(phrase, at) && phrase.half !== 'either');
  if (!match && named.every((timed) => contradicts(timed, at, services.clock.now()))) {
    const meaning = ({ at, allDay }: TimePhrase) => (allDay ? `${wording.day(at)} (the day)` : wording.time(at));
    const theirs = named
      .flatMap(({ times }) => timesNamed(times))
      .map((phrase) => `"${phrase.text}" = ${meaning(phrase)}`)
      .join(', ');
    throwBadRequest(
      `Their words name ${theirs}, not ${wording.time(at)}. I take theirs, or ask them which they mean; my suggestion goes into the notes.`,
    );
  }
  const taken = todoAtSameTime(context, placing);
  if (!taken) return match ? [] : named.map(({ line }) => line);
  throwBadRequest(
    `${match?.allDay ? wording.day(at) : wording.time(at)} already stands on ${quoted(taken.title, 80)}; the steps before it carry no time unless their words give one – my suggestion goes into the notes.`,
  );
}

/** Has an agent that read a time from a person's lines by itself see once more what they wrote. */
export function withTheirWords(result: JsonObject, lines: readonly Shown<Message>[]): JsonObject | ToolCallResult {
  if (lines.length === 0) return result;
  const theyWrote = lines.map(({ body }) => brief(body, 200));
  return { ...jsonResult({ ...result, theyWrote }), quotes: lines.map(lineMark).join(' ') };
}

/** Of what the person wrote for this turn, the lines that name a time, each read as from the moment of writing. */
function timedLines(context: ToolContext, personId: string, at: number): TimedLine[] {
  const { services, agent, reader } = context;
  const chatId = contextChatId(context);
  if (!chatId) return [];
  const isUnread = unreadTest(services, agent.id, chatId);
  const found = services.chats.messages(chatId, { limit: linesRead });
  const lines = reader.linesOfRoom(found).filter(({ kind }) => kind === 'text');
  const read = (line: Shown<Message>): TimedLine => {
    const zone = zoneOfWords(services, personId, line.body, writtenAt(line));
    return { line, zone, times: readTimes(line.body, writtenAt(line), zone, true) };
  };
  const theirs = lines.filter((line) => line.authorId === personId && isUnread(line)).map(read);
  // "Yes", to the agent's own question about this time.
  const answers = theirs.filter(({ line }) => {
    const asked = lines.findLast(({ seq }) => seq < line.seq);
    return asked?.authorId === agent.id && timesNamed(read(asked).times).some((phrase) => isAt(phrase, at));
  });
  if (answers.length > 0) return answers;
  return theirs.filter(
    ({ line, times }) => timesNamed(times).length > 0 || times.vague || someTime.test(foldText(line.body)),
  );
}

function isAt(phrase: TimePhrase, at: number): boolean {
  return Math.abs(phrase.at - at) <= minuteMs;
}

/** Whether a line names one time and nothing else, and that can't be the one given. */
function contradicts({ line, times, zone }: TimedLine, at: number, now: number): boolean {
  const only = onlyTime(times);
  // What was over before the line arrived is the agent's to settle.
  if (!only || times.vague || (!only.allDay && only.at < line.createdAt)) return false;
  const away = Math.abs(only.at - at);
  const isOtherHalf = only.otherHalf !== undefined && Math.abs(only.otherHalf - at) <= minuteMs;
  const isOnTheDay = only.allDay && localDate(only.at, zone) === localDate(at, zone);
  const isSinceThen = only.fromNow && away <= now - line.createdAt + minuteMs;
  if (isOtherHalf || isOnTheDay || isSinceThen) return false;
  const rest = foldText(removeTimePhrase(line.body, ...only.places));
  return !someTime.test(rest) && !otherTime.test(rest);
}

function todoAtSameTime(context: ToolContext, { owner, at, questId, taskId }: Placing): Task | undefined {
  const { services, runId } = context;
  const since = services.runs.get(runId)?.startedAt ?? Number.POSITIVE_INFINITY;
  return openTodosBeside(services, owner, questId).find(
    (todo) => todo.id !== taskId && todo.at === at && (questId !== undefined || todo.updatedAt >= since),
  );
}

/** A person's open to-dos in a quest, or those in none. */
export function openTodosBeside({ tasks }: Services, personId: string, questId: string | undefined): Task[] {
  const todos = questId
    ? tasks.repo.children(questId)
    : tasks.repo.list({ heldBy: personId, status: openStatuses, limit: 1000 });
  return todos.filter((todo) => isOpenTask(todo) && holderOf(todo) === personId);
}
