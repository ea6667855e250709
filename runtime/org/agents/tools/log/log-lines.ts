import { isGiven, isPlainObject, type JsonObject, trimmed } from '../../../../../common/json.ts';
import type { Run, RunItem } from '../../../../../common/records/run.ts';
import { runCostText } from '../../../../../common/records/run-cost.ts';
import { brief, countOf, firstLine, oneLine } from '../../../../../common/text/cut-text.ts';
import { dotted, joined } from '../../../../../common/text/wording.ts';
import { lengthText } from '../../../../../common/time/durations.ts';
import { clockTime } from '../../../../../common/time/format-time.ts';
import type { Services } from '../../../../services.ts';
import { personZone } from '../../../../storage/person-zone.ts';
import type { WakeReason } from '../../../../tasks/wakes/wake.ts';
import { activityStep } from '../../../../turns/journal/activity-step.ts';
import type { Shown } from '../../../../turns/reader/turn-reader.ts';

const triggerLabels = new Map<string, string>(
  Object.entries({
    message: 'Message',
    task: 'Task',
    schedule: 'Schedule',
    answer: 'Answer',
    child: 'Delegated work finished',
    retry: 'Retry',
    review: 'Review',
    manual: 'Manual',
    event: 'Event',
    split: 'Split',
    fold: 'Context fold',
  } satisfies Record<WakeReason, string>),
);

const statusLabels: Record<Run['status'], string> = {
  queued: 'Queued',
  running: 'Running',
  done: 'Done',
  failed: 'Failed',
  interrupted: 'Stopped',
  unknown: 'Unknown',
};

/** One run: what started it, its items, and how it ended. */
export function logLines(services: Services, run: Shown<Run>, items: RunItem[]): string[] {
  const timeZone = personZone(services);
  const results = new Map(items.filter(({ kind }) => kind === 'tool_result').map((item) => [item.data.callId, item]));
  const itemLines = items.flatMap((item) => {
    const text = logItemText(item, results.get(item.data.callId));
    return text ? `${clockTime(item.createdAt, timeZone)} ${text}` : [];
  });
  return [headLine(services, run, timeZone), ...itemLines, footLine(run, services.clock.now())];
}

function headLine({ chats, tasks }: Services, run: Run, timeZone: string): string {
  const chat = run.conversationId && chats.get(run.conversationId);
  const task = run.taskId && tasks.repo.get(run.taskId);
  const two = '2-digit';
  const format = {
    timeZone,
    weekday: 'short',
    day: two,
    month: two,
    hour: two,
    minute: two,
    hourCycle: 'h23',
  } as const;
  return `── ${dotted([
    run.startedAt === undefined ? '?' : new Date(run.startedAt).toLocaleString('en-GB', format),
    oneLine(run.origin?.label ?? '') || (triggerLabels.get(run.trigger) ?? run.trigger),
    run.splitId && `split ${run.splitId}`,
    chat && `chat "${oneLine(chat.title) || chat.id}" (${chat.id})`,
    task && `task "${oneLine(task.title)}" (${task.id})`,
    run.model,
    run.effort,
  ])}`;
}

function footLine(run: Run, now: number): string {
  const used = (count: number | undefined, what: string) =>
    count !== undefined && `${count.toLocaleString('en-US')} ${what}`;
  return `── ${dotted([
    statusLabels[run.status],
    run.startedAt !== undefined && lengthText((run.endedAt ?? now) - run.startedAt),
    brief(run.error ?? '', 200),
    used(run.inputTokens, 'in'),
    used(run.cachedTokens, 'cached'),
    used(run.outputTokens, 'out'),
    used(run.modelCalls, run.modelCalls === 1 ? 'call' : 'calls'),
    runCostText(run),
  ])}`;
}

/** One item of a run in a line; empty for one that has none of its own. `result` answers a tool call. */
function logItemText(item: RunItem, result: RunItem | undefined): string {
  const { kind, name, data } = item;
  switch (kind) {
    case 'tool_call':
      return callText(item, result);
    case 'tool_result':
      return '';
    case 'reasoning': {
      const headline = reasoningHeadline(trimmed(data.summary));
      return headline && `Thought · ${headline}`;
    }
    case 'plan':
      return `Plan · ${countOf(Array.isArray(data.steps) ? data.steps.length : 0, 'step')}`;
    case 'error':
      return `Error: ${brief(trimmed(data.message) || JSON.stringify(data), 300)}`;
    case 'note':
      return noteText(item);
    default:
      return dotted([kind, name]);
  }
}

function callText(item: RunItem, result: RunItem | undefined): string {
  const { name, effectStatus } = item;
  const step = activityStep(item);
  const call = name ? `${step} [${name}]` : step;
  if (!result) return `${call} (no result)`;
  const { ok, summary, preview, error } = result.data;
  if (ok !== false && effectStatus !== 'failed') return call;
  return `${call} FAILED: ${brief([summary, preview, error].map(trimmed).find(Boolean) ?? 'error', 200)}`;
}

function noteText(note: RunItem): string {
  const { commentary, answer, part, visibility } = note.data;
  const text = brief(trimmed(note.data.text), 600);
  if (commentary) return `Update: ${text}`;
  if (!answer) return `[system] ${brief(systemEventText(note), 300)}`;
  if (Number(part) > 1) return '';
  const quietly = visibility === 'silent' || visibility === 'quiet';
  return `Answer (${visibility === 'internal' ? 'kept internal' : quietly ? 'posted quietly' : 'posted'}): ${text}`;
}

/** Models begin a summary of their reasoning with a bold headline; else its first line serves. */
function reasoningHeadline(summary: string): string {
  return brief(/^\*\*(.+?)\*\*/.exec(summary)?.[1] ?? firstLine(summary), 200);
}

function systemEventText({ name, data }: RunItem): string {
  const [, textOf] = Object.entries(events).find(([key]) => isGiven(data[key]) && data[key] !== false) ?? [];
  return textOf?.(data) || name || 'System note';
}

/** By the key that marks a note; of several, the first one here counts. */
const events: Record<string, (note: JsonObject) => string> = {
  failover({ failover }) {
    const { to, reason } = isPlainObject(failover) ? failover : ({} as JsonObject);
    return `Switched to ${text(to) || 'another model'} (${reason === 'limit' ? 'limit reached' : 'model unavailable'})`;
  },
  modelSet(note) {
    const { model, from } = isPlainObject(note.modelSet) ? note.modelSet : note;
    return `Model set to ${text(model) || 'another model'}${text(from) && ` (was ${text(from)})`}`;
  },
  compacted: ({ compacted }) =>
    `Context compacted${compacted === 'stateless' || compacted === true ? '' : inBrackets(compacted)}`,
  checkpoint: () => 'Hand-over written',
  fold: ({ fold, reason, hidden = 0 }) =>
    fold === 'kept'
      ? `Context not folded${inBrackets(reason)}`
      : `Context folded: ${hidden} earlier parts behind the hand-over`,
  sessionRenewed: ({ sessionRenewed }) => `New session${inBrackets(sessionRenewed)}`,
  fresh: ({ fresh, history }) => `Fresh session${inBrackets(fresh)}${history === 'rebuilt' ? ', history rebuilt' : ''}`,
  sessionDropped: ({ sessionDropped }) => `Session dropped${inBrackets(spaced(sessionDropped))}`,
  rebuild({ rebuild, why, reason }) {
    if (rebuild === 'skipped') return `Session rebuild skipped${inBrackets(why)}`;
    const fellBack = rebuild === 'fallback' || rebuild === 'revert_fallback';
    return fellBack ? `Session rebuild fell back${inBrackets(text(why) || spaced(reason))}` : 'Session rebuilt';
  },
  fit: (note) => `${(isPlainObject(note.fit) ? note.fit : note).hidden ?? 0} older parts left out to fit the context`,
  previousAttempt: () => 'Continues after an earlier attempt',
  imagesHidden: () => 'Images left out: this model reads no images',
  released: () => 'Turn released: it did not stop after its abort',
  stalled: ({ stalled }) =>
    `Engine quiet for ${typeof stalled === 'number' ? `${Math.round(stalled)} s ` : ''}– attempt cut`,
  steered: ({ lines }) => `${countOf(Number(lines ?? 0), 'new line')} reached the running turn`,
  told: () => 'Told something while working',
  relayed: ({ mode }) => `Relayed while working${inBrackets(mode)}`,
  traceAsText: () => 'Engine trace kept as text',
  splitSeed: ({ splitSeed }) => `Split started${inBrackets(splitSeed)}`,
  decision(note) {
    const { question, outcome } = isPlainObject(note.decision) ? note.decision : note;
    return joined(' → ', [joined(': ', ['Decision', text(question)]), text(outcome)]);
  },
  mailReplyAttempted: () => 'Mail reply sent',
  summary: ({ summary }) => text(summary),
};

const text = (value: unknown) => (isGiven(value) && typeof value !== 'object' ? String(value) : '');
const inBrackets = (value: unknown) => (text(value) ? ` (${text(value)})` : '');
const spaced = (value: unknown) => text(value).replaceAll('_', ' ');
