import type { Run, RunItem } from '../../../../../common/records/run.ts';
import { runCostText } from '../../../../../common/records/run-cost.ts';
import { brief, oneLine } from '../../../../../common/text/cut-text.ts';
import { dotted } from '../../../../../common/text/wording.ts';
import { lengthText } from '../../../../../common/time/durations.ts';
import { clockTime } from '../../../../../common/time/format-time.ts';
import type { Services } from '../../../../services.ts';
import { personZone } from '../../../../storage/person-zone.ts';
import type { Shown } from '../../../../turns/reader/turn-reader.ts';
import { logItemText } from './log-item-text.ts';

const triggerLabels = new Map([
  ['message', 'Message'],
  ['task', 'Task'],
  ['schedule', 'Schedule'],
  ['answer', 'Answer'],
  ['child', 'Delegated work finished'],
  ['retry', 'Retry'],
  ['review', 'Review'],
  ['manual', 'Manual'],
  ['event', 'Event'],
  ['split', 'Split'],
  ['fold', 'Context fold'],
]);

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
