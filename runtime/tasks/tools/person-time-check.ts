import { throwBadRequest } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOpenTask, openStatuses } from '../../../common/tasks/task-state.ts';
import { quoted } from '../../../common/text/wording.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { TimePhrase } from '../../../common/time/phrases/parse-time-phrases.ts';
import { parseTimePhrases } from '../../../common/time/phrases/parse-time-phrases.ts';
import { taskWords } from '../../org/agent-texts/tasks/task-words.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import { assistantOf } from '../../org/agents/assistant-of.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { holderOf } from '../work/giving/work-target.ts';

const linesRead = 200;

interface Placing {
  owner: string;
  at: number;
  questId?: string;
  /** The task that is being changed. */
  taskId?: string;
}

/** A time stands on a person's list only by their own words, or by their assistant. */
export function personTimeCheck(context: ToolContext, placing: Placing): void {
  const { services, agent } = context;
  const { owner, at } = placing;
  if (!isHumanId(owner)) {
    throwBadRequest(
      "My work and my colleagues' start now; a time belongs to the person's day, or it is a date the world sets – that goes into notes with its source.",
    );
  }
  if (assistantOf(services, owner)?.id === agent.id) return;

  const wording = taskWords(services, agent.id, personZone(services));
  const phrases = phrasesOf(context, owner, wording.zone);
  const match = phrases.find((phrase) => Math.abs(phrase.at - at) <= minuteMs);
  if (!match) {
    const named = phrases.map(
      ({ text, at, allDay }) => `"${text}" = ${allDay ? `${wording.day(at)} (the day)` : wording.time(at)}`,
    );
    const theirWords = named.length > 0 ? ` Their words name ${named.join(', ')}.` : '';
    throwBadRequest(
      `A time on their list comes from their words or their assistant; my suggestion goes into the notes.${theirWords}`,
    );
  }
  const taken = todoAtSameTime(context, placing);
  if (!taken) return;
  throwBadRequest(
    `${match.allDay ? wording.day(at) : wording.time(at)} already stands on ${quoted(taken.title, 80)}; the steps before it carry no time unless their words give one – my suggestion goes into the notes.`,
  );
}

/** The times in what the person wrote for this turn, each as seen from the moment of writing. */
function phrasesOf(context: ToolContext, personId: string, zone: string): TimePhrase[] {
  const { services, agent } = context;
  const chatId = contextChatId(context);
  if (!chatId) return [];
  return services.chats
    .messages(chatId, { limit: linesRead })
    .filter(unreadTest(services, agent.id, chatId))
    .filter(({ authorId, kind }) => authorId === personId && kind === 'text')
    .flatMap(({ body, createdAt }) => parseTimePhrases(body, createdAt, zone));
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
