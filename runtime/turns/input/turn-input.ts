import { errorText } from '../../../common/errors.ts';
import { isHumanId, isOtherHuman } from '../../../common/ids.ts';
import { toldApart } from '../../../common/named.ts';
import { originScheduleId } from '../../../common/origin.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import { isWords, type Message } from '../../../common/records/message.ts';
import type { Run } from '../../../common/records/run.ts';
import { isLate } from '../../../common/schedules/late.ts';
import { agentOwnerOf, assignerOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { brief, oneLine } from '../../../common/text/cut-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { threadOf } from '../../../common/threads.ts';
import { dayAndTime, dayMonthTime } from '../../../common/time/format-time.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { InputItem } from '../../engines/contract/engine-request.ts';
import { prepareVisionImages } from '../../media/vision/prepare-vision-images.ts';
import { isNearbyLine } from '../../models/home/nearby-line.ts';
import type { NamedImage } from '../../org/agent-texts/lines/attachment-lines.ts';
import { isNewsFor, readSeqOf } from '../../org/agent-texts/unread.ts';
import { orderOverText } from '../../org/delivery/call-orders.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { isBackSince } from '../../tasks/work/taken/task-left.ts';
import { lackedTools } from '../../tools/offer/lacked-tools.ts';
import { colleagueView, noteColleagues, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { hasAnsweredSince, unansweredSeqs } from '../answer/answer-rule.ts';
import { placeOfWords } from '../answer/words-place.ts';
import { noteOfNow } from '../check-ins/check-in-note.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { openLoops } from '../check-ins/open-loops.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { dueReminders, isReminder } from '../dispatch/reminders-first.ts';
import { wasStoppedByPerson } from '../journal/why-ended.ts';
import { sentBy } from '../ledger/context-item.ts';
import { isRetryNote } from '../retry-note.ts';
import type { Turn } from '../run/turn.ts';
import { noteAnswered } from './answered-line.ts';
import { changedLinesText, rememberedLines } from './changed-lines.ts';
import { attachmentsAfter, chatDelta } from './chat-delta.ts';
import { effectsApartText, isAskedAgain, isResumed, runsLookedAt, unknownEffectsText } from './earlier-attempts.ts';
import { colleaguesOfTurn } from './speakers.ts';

const linesLookedAt = 30;
const maxSaidChars = 300;
const comesFirst = 'This comes first: I see to it, and say what there is to say, before I go on with anything else.';

/** What one attempt gives the engine to read. From here on the turn counts the chat's lines as seen. */
export async function turnInput(services: Services, turn: Turn): Promise<InputItem[]> {
  const { agent, wakes, notes = [] } = turn.work;
  const { deletions } = services.ledger;
  const chat = await readChat(services, turn);
  const said = (text: string, at = services.clock.now()) =>
    `[${dayMonthTime(at, personZone(services), services.clock.now())}] ${agent.name.replaceAll(':', ' ')} (me): ${text}`;
  const texts = [
    taskText(services, turn.work),
    ...wakeNotes(services, wakes),
    ...notes.map(({ text, at }) => said(text, at)),
    unknownEffectsText(services, turn),
    effectsApartText(services, turn),
    ...unreadNotes(services, turn).map((note) => said(note)),
    splitResults(services, turn),
    ...stoppedOnOtherPcs(services, turn),
    stoppedElsewhereText(services, turn),
    lostAnswerText(services, turn),
    changedSinceText(services, turn, chat?.text),
  ];
  const lacked = lackedTools([...texts, chat?.text].join('\n'), { services, mode: agent.mode, runId: turn.runId });
  const text = [...texts, lacked, chat?.text].filter(Boolean).join('\n\n');
  const images = await raceAbort(turn.signal, namedPictures(services, chat?.images ?? [])).catch(() => []);
  // What was deleted while the pictures were made ready is not handed in.
  if (services.ledger.deletions > deletions && !turn.signal.aborted) return turnInput(services, turn);
  return [{ type: 'text', text: text || `I was woken (${turn.work.reason}), and nothing new was said.` }, ...images];
}

/** A turn that was cut off has left its notes to this one, whose context may still show them. */
function unreadNotes(services: Services, { work, thread, unfinishedBefore, repairNotes }: Turn): string[] {
  if (repairNotes.length === 0) return [];
  const store = services.ledger.store(work.agent.id, thread);
  const shown = unfinishedBefore
    .flatMap(({ id }) => store.ofRun(id))
    .filter(({ kind, state }) => kind === 'message' && state === 'keep')
    .map(({ itemId }) => store.wording(itemId).text ?? '');
  return repairNotes.filter((note) => !shown.some((text) => text.includes(note)));
}

async function readChat(services: Services, turn: Turn) {
  const { agent, conversationId, linesWait } = turn.work;
  const fromSeq = conversationId ? firstUnread(services, turn, conversationId) : 0;
  if (linesWait) {
    turn.steering.startReading(fromSeq, fromSeq);
    return undefined;
  }
  const attached = conversationId ? attachmentsAfter(services, agent.id, conversationId, fromSeq) : [];
  if (attached.length > 0) {
    await raceAbort(turn.signal, services.attachmentTexts.prepare(attached)).catch((error) =>
      services.log.debug('attachment preparation failed', { conversationId, error: errorText(error) }),
    );
  }
  const { vision } = turn.route.entry.caps;
  noteColleagues(services, turn.runId, colleaguesOfTurn(services, turn.work, fromSeq));
  const knownSeq = conversationId ? lastKnownSeq(services, turn, conversationId, fromSeq) : 0;
  // A turn that failed, or one elsewhere, may have read a line before it was edited.
  const record = services.ledger.store(agent.id, turn.thread);
  const knows = (messageId: string) => record.withRef(`msg:${messageId}`).length > 0;
  const options = { showsImages: vision, readSeq: fromSeq, knows, wakes: turn.work.wakes, runId: turn.runId };
  const delta = conversationId ? chatDelta(services, agent.id, conversationId, knownSeq, options) : undefined;
  noteAnswered(services, turn.runId, delta?.answered ?? []);
  turn.steering.startReading(fromSeq, delta?.lastSeq ?? 0, delta?.left);
  return delta;
}

/**
 * Asked to try again what it had given up, an agent reads once more what came after its last answer, but for what a turn that
 * came through has dealt with in another way.
 */
function firstUnread(services: Services, { work, unfinishedBefore, thread }: Turn, chatId: string): number {
  const { agent } = work;
  const readSeq = readSeqOf(services, agent.id, chatId);
  if (unfinishedBefore.length === 0 || !isAskedAgain(work)) return readSeq;
  const lines = services.chats.messages(chatId, { beforeSeq: readSeq + 1 });
  const isAnswer = ({ authorId, kind, state }: Message) =>
    authorId === agent.id && kind === 'text' && state === 'final';
  const record = services.ledger.store(agent.id, thread);
  const wasDealtWith = ({ id }: Message) => {
    const given = record.withRef(`msg:${id}`);
    return given.length > 0 && given.every(({ runId }) => !unfinishedBefore.some((run) => run.id === runId));
  };
  const open = lines
    .slice(lines.findLastIndex(isAnswer) + 1)
    .find((line) => isNewsFor(agent.id, line) && !wasDealtWith(line));
  return open ? open.seq - 1 : readSeq;
}

/**
 * The line after which the turn's context lacks what was said. Where the owner and colleagues talk in one chat, or a model
 * nearby is picked for some lines, the agent has read some of it in another thread. Elsewhere it may have said something
 * from there: what a mail wanted, say.
 */
function lastKnownSeq(services: Services, turn: Turn, chatId: string, readSeq: number): number {
  const { chats, ledger, runs } = services;
  const { thread, work, runId, route } = turn;
  const mayHaveRead = route.apart || chats.members(chatId).some(({ memberId }) => isOtherHuman(memberId));
  const store = ledger.store(work.agent.id, thread);
  const isKnown = ({ id, authorId, runId: writer }: Message) => {
    if (!mayHaveRead && (!writer || authorId !== work.agent.id)) return true;
    if (!writer || authorId !== work.agent.id) return store.withRef(`msg:${id}`).length > 0;
    return threadOfTurn({ runs }, { runId: writer }) === thread;
  };
  const view = colleagueView(services, runId);
  const lines = chats
    .messages(chatId, { beforeSeq: readSeq + 1, limit: linesLookedAt })
    .filter((line) => isWords(line) && (!view || view.reads(line)));
  const isClosed = (line: Message) => !route.apart && isNearbyLine(services, work.agent.id, line);
  const missed = lines.slice(lines.findLastIndex((line) => isClosed(line) || isKnown(line)) + 1)[0];
  return missed ? missed.seq - 1 : readSeq;
}

/** What woke the agent, each note once. A reminder for the chat in which the agent works does not wait for that work. */
function wakeNotes(services: Services, wakes: readonly Wake[]): string[] {
  const reminders = dueReminders(wakes).map((wake) => [wake.note, lateText(services, wake)].filter(Boolean).join('\n'));
  const others = wakes.flatMap((wake) => {
    const text = isReminder(wake)
      ? ''
      : [noteOf(services, wake), orderOverText(services, wake)].filter(Boolean).join('\n');
    return text || [];
  });
  const first = reminders.length > 0 && reminders.length < wakes.length ? [comesFirst] : [];
  return onceCutOff([...new Set([...reminders, ...first, ...others])]);
}

/** Each wake that a turn has given back says how that ended. */
function onceCutOff(notes: readonly string[]): string[] {
  const told = new Set<string>();
  const isNew = (paragraph: string) => !(isRetryNote(paragraph) && told.has(paragraph)) && told.add(paragraph);
  return notes.flatMap((note) => note.split('\n\n').filter(isNew).join('\n\n') || []);
}

/** The PC may have been off at its time, or no model to be had. */
function lateText(services: Services, { origin }: Wake): string {
  const { recentRuns = [] } = services.scheduler.get(originScheduleId(origin) ?? '') ?? {};
  const plannedAt = recentRuns.find(({ status }) => status === 'wake-queued')?.plannedAt;
  const now = services.clock.now();
  if (plannedAt === undefined || !isLate(plannedAt, now)) return '';
  const time = dayAndTime(plannedAt, personZone(services), now);
  return `This comes late: it was meant for ${time}. Whoever I tell of it hears that too.`;
}

function noteOf(services: Services, wake: Wake): string | undefined {
  const { agentId, note } = wake;
  return note && isCheckIn(wake) ? noteOfNow(note, openLoops(services, agentId)) : note;
}

/** Once this turn is through, its origin has taken in what its parts brought back. */
function splitResults({ splits, log }: Services, turn: Turn): string | undefined {
  const { agent, split, conversationId } = turn.work;
  if (split) return undefined;
  const read = () => splits.pendingResults(agent.id, threadOf(turn.work), { conversationId, runId: turn.runId });
  const results = guarded(log, 'split results unavailable for this turn', read, { runId: turn.runId });
  turn.splitResults = results;
  return results?.text;
}

function stoppedOnOtherPcs(services: Services, turn: Turn): string[] {
  if (turn.work.split) return [];
  return chatsStoppedElsewhere(services, turn).map((id) => `A person stopped my last turn, in ${id}. ${isOver}`);
}

// Turns on other PCs are not in the journal here. What became of them is told by their lines, and by the agent's record.

// Joined crosswise, the tables are read in this order: a few rows first, and of the lines only those that follow them.
const stoppedSql = `
  WITH newest AS MATERIALIZED (
    SELECT rowid AS place, run_id, ${sentBy} AS sender, ref, created_at FROM context_items
    WHERE agent_id = :agentId AND conversation_id = :thread ORDER BY "order" DESC LIMIT 200
  ), known AS (
    SELECT min(place) AS place FROM newest CROSS JOIN runs r ON r.id = run_id
    WHERE r.status = 'done' AND r.device_id IS NULL GROUP BY run_id
  ), last AS (
    SELECT run_id, max(created_at) FROM newest
    WHERE sender IS NOT NULL AND place > (SELECT coalesce(max(place), 0) FROM known) GROUP BY sender
  )
  SELECT DISTINCT m.conversation_id AS id FROM last CROSS JOIN newest n ON n.run_id = last.run_id
    CROSS JOIN messages r ON r.id = substr(n.ref, 5)
    CROSS JOIN messages m ON m.conversation_id = r.conversation_id AND m.seq > r.seq
  WHERE n.ref GLOB 'msg:*' AND m.run_id = last.run_id AND m.state = 'stopped'`;

/**
 * The chats in which a person stopped the agent's last turn on another PC. Rows stand in the order in which they came here: once a
 * turn that began behind them has finished, the agent knows.
 */
function chatsStoppedElsewhere({ db }: Services, { thread, work }: Turn): string[] {
  return db.all<{ id: string }>(stoppedSql, { agentId: work.agent.id, thread }).map(({ id }) => id);
}

const isOver = 'What it was about is over, unless they now ask me to go on with it.';

/**
 * The agent's record shows what a stopped turn was asked for. Without a word of the stop, a turn elsewhere that fails and then
 * goes on would take that up, too.
 */
function stoppedElsewhereText(services: Services, turn: Turn): string {
  const { runId, thread, work } = turn;
  const isInRecord = ({ id }: Run) => id !== runId && threadOfTurn(services, { runId: id }) === thread;
  // One that was cut off on another PC may have begun without a word of the stop.
  const isCutElsewhere = ({ deviceId, status }: Run) => deviceId !== undefined && status !== 'done';
  // What an attempt was told that did not come through is told again.
  const stopAt = turn.unfinishedBefore.findIndex(wasStoppedByPerson);
  const cut = turn.unfinishedBefore.slice(0, stopAt < 0 ? undefined : stopAt).map(({ id }) => id);
  if (work.split) return '';
  const last = services.runs
    .listTopLevel(work.agent.id, runsLookedAt)
    .find((run) => isInRecord(run) && !cut.includes(run.id) && !isCutElsewhere(run));
  if (!last || !wasStoppedByPerson(last)) return '';
  const { taskId, conversationId } = last;
  if (taskId === work.taskId && conversationId === work.conversationId)
    return cut.length > 0 && !isAskedAgain(work) ? `Before that, a person stopped my turn here. ${isOver}` : '';
  const place = taskId ? `about the task ${taskId}` : `in ${conversationId}`;
  return taskId || conversationId ? `A person stopped my last turn, ${place}. ${isOver}` : '';
}

/** The record of a turn that was cut off may show its closing words, which went no further. */
function lostAnswerText(services: Services, turn: Turn): string {
  const { work, unfinishedBefore } = turn;
  if (unfinishedBefore.length === 0) return '';
  const [last] = unfinishedBefore;
  if (last && wasStoppedByPerson(last) && !isResumed(work) && !isAskedAgain(work)) {
    const task = last.taskId ? services.tasks.repo.get(last.taskId) : undefined;
    // Taking the task away was what stopped the turn.
    const isTaskBack = task && isBackSince(task, work.agent.id, last.startedAt ?? 0);
    return isTaskBack ? '' : `A person stopped my last turn here. ${isOver}`;
  }
  if (!isResumed(work) && hasAnsweredElsewhere(services, turn)) return '';
  const open = unansweredSeqs(services, turn).map((seq) => `#${seq}`);
  const said = services.secrets.redact(turn.draft.words(''));
  if (open.length > 0) {
    const lost = `No answer of mine to ${listText(open)} was posted`;
    return said
      ? `${lost} yet. What I had said beside my calls stands before what I write now ("${brief(said, maxSaidChars)}"): I add what is missing.`
      : `${lost}: whatever I had begun to write reached nobody. I answer now, whole.`;
  }
  if (hasAnsweredSince(services, turn)) return 'I have answered here since I was cut off. I add only what is missing.';
  const isHeard = isResumed(work) && placeOfWords(services, turn).to !== undefined;
  return isHeard ? 'If I had begun an answer when I was cut off, it reached nobody: I write it again, whole.' : '';
}

/** Whether a turn on another PC has answered since what the last one here left open. */
function hasAnsweredElsewhere(services: Services, { work, unfinishedBefore, thread }: Turn): boolean {
  const { agent, conversationId } = work;
  const since = unfinishedBefore[0]?.startedAt ?? 0;
  const isAnswer = ({ authorId, state, runId, createdAt, meta }: Message) =>
    authorId === agent.id &&
    state === 'final' &&
    createdAt > since &&
    runId !== undefined &&
    isElsewhere(services, runId) &&
    threadOf({ colleagues: meta.behind }) === thread;
  return conversationId !== undefined && services.chats.messages(conversationId).some(isAnswer);
}

function isElsewhere({ runs }: Services, runId: string): boolean {
  const run = runs.get(runId);
  return !run || run.deviceId !== undefined;
}

/** A part goes by what it was given. */
function changedSinceText(services: Services, turn: Turn, given = ''): string {
  if (turn.work.split) return '';
  turn.steering.remembered = rememberedLines(services, turn);
  return changedLinesText(services, turn, turn.steering.remembered, given);
}

/** The task's whole state stands in the prompt, which no history keeps: this says what the turn was about. */
function taskText({ tasks }: Services, { agent, taskId, reason }: TurnWork): string {
  const task = taskId && reason !== 'message' ? tasks.repo.get(taskId) : undefined;
  if (!task) return '';
  const isMine = agentOwnerOf(task) === agent.id && !isClosedStatus(task.status);
  const lines = [
    `This turn is about ${agentOwnerOf(task) === agent.id ? 'my' : 'the'} task ${task.id}: "${oneLine(task.title)}"`,
    isMine && 'Once it is done, I close it with its result: an answer alone leaves it open.',
    isMine &&
      isHumanId(assignerOf(task)) &&
      'What I must first know from a person, I ask as a to-do of theirs (an ask): a question in an answer stands on no list.',
  ];
  return lines.filter(Boolean).join('\n');
}

/** Several pictures stand each behind its name, or nobody could say which is which. */
async function namedPictures(services: Services, images: readonly NamedImage[]): Promise<InputItem[]> {
  const pictures = await prepareVisionImages(services, images);
  if (images.length < 2) return pictures;
  const names = toldApart(images, ({ name }) => oneLine(name), [({ path }) => `stored at ${path}`]);
  return pictures.flatMap((picture, index) => [{ type: 'text', text: `[Image: ${names[index]}]` }, picture]);
}
