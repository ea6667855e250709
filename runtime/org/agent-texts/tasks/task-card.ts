import type { Changeable, PlainField } from '../../../../common/methods/task-fields.ts';
import { originChatId, origins } from '../../../../common/origin.ts';
import { listPortion, type RestText } from '../../../../common/portion.ts';
import type { Task, TaskResult } from '../../../../common/records/task.ts';
import type { ChecklistItem } from '../../../../common/records/task-ledger.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { assigneeOf, assignerOf, isOpenTask } from '../../../../common/tasks/task-state.ts';
import { brief, oneLine } from '../../../../common/text/cut-text.ts';
import { asLines, dotted, joined, section } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { plainWords } from '../../../tasks/plain-fields.ts';
import { resultText } from '../../../tasks/work/announcements/result-text.ts';
import type { Shown } from '../../../turns/reader/turn-reader.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';
import { attachmentLines } from '../lines/attachment-lines.ts';
import { lookUp } from '../look-up.ts';
import { othersBehind, plannedText, planProgress, type TaskWords, taskAgeText, taskStatusText } from './task-words.ts';

interface CardLimits {
  entryChars: number;
  checklist: number;
  facts: number;
  evidence: number;
}

/** In a prompt, which each turn pays for. */
const inPrompt: CardLimits = { entryChars: 300, checklist: 20, facts: 8, evidence: 6 };
const all = Number.POSITIVE_INFINITY;
/** For whoever asks for the task. */
export const wholeCard: CardLimits = { entryChars: all, checklist: all, facts: all, evidence: all };

/** Everything about one task, below a heading. */
export function taskCard(
  services: Services,
  task: Shown<Task>,
  wording: TaskWords,
  heading: string,
  limits = inPrompt,
): string {
  const rest = (left: number) => `- … ${left} more: tasks.list {"id":"${task.id}"} shows all`;
  const giver = assignerOf(task);
  const doneWhen = task.doneWhen || (isOpenTask(task) && 'not set yet.');
  const notes = task.notes.trim();
  /** What people may change in it, but for its plain fields. */
  const said: Record<Exclude<Changeable, PlainField>, string | false> = {
    title: `Title: ${task.title}`,
    at: timeWords(task, wording),
    // It is said with the time.
    minutes: false,
    doneWhen: doneWhen && `Done when: ${doneWhen}`,
    notes: notes && `Notes:\n${notes}`,
  };
  const others = othersBehind(task).filter((id) => id !== giver);
  const facts = listPortion((task.ledger.facts ?? []).toReversed(), limits.facts, rest);
  const factLines = facts.items.map((fact) => `- ${brief(fact, limits.entryChars)}`).reverse();
  return asLines([
    heading,
    factsLine(task, wording, said.at),
    said.title,
    `Owner: ${wording.ownerOf(task)}`,
    taskAgeText(task, wording),
    giver !== assigneeOf(task) && `Given by: ${wording.nameOf(giver)}`,
    others.length > 0 && `In the words of: ${namesOfColleagues(services, others)}`,
    said.doneWhen,
    task.status === 'waiting' && waitLines(task, wording),
    Boolean(task.dependsOn?.length) && `After: ${task.dependsOn?.join(', ')}`,
    said.notes,
    section(`Files${picturesText(task)}:`, fileLines(services, task)),
    section(`Checklist: ${planProgress(task, inPrompt.entryChars)}`, checklistLines(task, wording, limits, rest)),
    section('Facts:', [...(facts.rest ? [facts.rest] : []), ...factLines]),
    task.result && resultLine(task.result, resultText(services, task, limits.entryChars), limits),
  ]);
}

function factsLine(task: Task, wording: TaskWords, time: string | false): string {
  const originChat = originChatId(task.origin);
  return dotted([
    task.id,
    taskStatusText(task, wording),
    ...plainWords(task, wording),
    time,
    task.conversationId ? `asked in ${task.conversationId}` : originChat && `started from chat ${originChat}`,
  ]);
}

function timeWords(task: Task, wording: TaskWords): string {
  const planned = plannedText(task, wording);
  return planned && task.minutes ? `${planned} for ${task.minutes} min` : planned;
}

function waitLines(task: Task, wording: TaskWords): string {
  const { until, followedUp } = task.waitingOn ?? {};
  return asLines([
    taskStatusText(task, wording, true).replace(/^./, (first) => first.toUpperCase()),
    until !== undefined && `Follow-up: ${wording.time(until)}${followedUp ? ' (sent)' : ''}`,
  ]);
}

/** Who writes "answer this" over a letter means what they saw. */
function picturesText({ origin, files = [] }: Task): string {
  const hasScreen = origin?.source === origins.float.source && files.some(({ mime }) => mime.startsWith('image/'));
  return hasScreen ? ' (the pictures show their screen as they gave it)' : '';
}

function fileLines(services: Services, { files = [] }: Task): string[] {
  const bare = () => files.map(({ name, mime, fileId }) => `[Attached file: ${name}] (${mime}, ${fileId})`);
  return lookUp(services, () => attachmentLines({ services }, files).lines) ?? bare();
}

function checklistLines({ ledger }: Task, wording: TaskWords, limits: CardLimits, rest: RestText): string[] {
  const holder = ({ owner, taskId }: ChecklistItem) =>
    joined(', ', [owner ? `${wording.nameOf(owner)}'s` : taskId && 'handed over', taskId]);
  const shown = listPortion(checklistOf(ledger), limits.checklist, rest);
  const lines = shown.items.map((item) =>
    dotted([`${item.id} ${item.done ? '✓' : '☐'} ${brief(item.text, limits.entryChars)}`, holder(item)]),
  );
  return shown.rest ? [...lines, shown.rest] : lines;
}

function resultLine(
  { verification, evidence, verificationNote }: TaskResult,
  summary: string,
  { evidence: max }: CardLimits,
): string {
  const shown = listPortion(evidence, max, (left) => `${left} more`);
  const labels = [...shown.items.map(({ label }) => oneLine(label)), ...(shown.rest ? [shown.rest] : [])];
  const result = `Result: ${oneLine(summary)} (${verification.replaceAll('_', ' ')})`;
  const proven = dotted([result, labels.length > 0 && `evidence: ${labels.join('; ')}`]);
  return joined(' – ', [proven, verificationNote?.trim()]);
}
