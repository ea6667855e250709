import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { Evidence, Task, TaskView } from '../../../common/records/task.ts';
import { assigneeOf, isQuest, openStatuses } from '../../../common/tasks/task-state.ts';
import { brief, cutText } from '../../../common/text/cut-text.ts';
import { quoted } from '../../../common/text/wording.ts';
import { rateReminder } from '../../prompts/library/library-uses.ts';
import { workspacePath } from '../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import type { FinishInput } from '../work/changes/finish-task.ts';
import type { UpdateArgs } from './task-arguments.ts';

const maxFollowUps = 10;

/** Finishes the task, and gives what the agent should know after it. */
export function closeTask(context: ToolContext, task: Task, status: FinishInput['status'], args: UpdateArgs) {
  const { services, agent } = context;
  const input: FinishInput = {
    status,
    summary: args.result?.trim() ?? '',
    evidence: args.evidence?.map((item) => withWholePath(context, withKind(context, item))),
    alsoHandled: args.alsoHandled?.flatMap((line) => line.trim() || []),
    quiet: args.quiet,
    followUps: followUpsOf(context, task),
    runId: context.runId,
  };
  const askBack = askBackLine(context, services.tasks.finish(task.id, input, agent.id));
  return { askBack, rate: rateReminder(services, agent.id) || undefined };
}

/** What is only named is a page, a file that is there, or a note. */
function withKind(context: ToolContext, { kind, ...item }: NonNullable<UpdateArgs['evidence']>[number]): Evidence {
  if (kind) return { kind, ...item };
  const ref = item.ref ?? item.label;
  if (/^https?:\/\//i.test(ref)) return { ...item, kind: 'link', ref };
  return existsSync(workspacePath(context, ref)) ? { ...item, kind: 'file', ref } : { ...item, kind: 'note' };
}

/** A file of the workspace may be named from there, but the person opens it by its whole path. */
function withWholePath(context: ToolContext, item: Evidence): Evidence {
  if (item.kind !== 'file' || !item.ref || isAbsolute(item.ref)) return item;
  const path = workspacePath(context, item.ref);
  return existsSync(path) ? { ...item, ref: path } : item;
}

/** The open tasks and the reminders that this run leaves behind. */
function followUpsOf({ services, agent, runId }: ToolContext, closing: Task): FinishInput['followUps'] {
  const since = services.runs.get(runId)?.startedAt;
  if (since === undefined) return undefined;
  const tasks = services.tasks.repo
    .list({ createdBy: agent.id, createdSince: since, status: openStatuses, includeSteps: true })
    .filter(({ id, parentId }) => id !== closing.id && parentId !== closing.id)
    .sort((a, b) => a.createdAt - b.createdAt)
    .map(({ id, title }) => ({ taskId: id, label: cutText(title, 120) }));
  const reminders = services.scheduler
    .list({ ownerId: agent.id })
    .filter(({ kind, active, createdAt }) => kind === 'reminder' && active && createdAt >= since)
    .map(({ id, title }) => ({ scheduleId: id, label: title }));
  return [...tasks.slice(0, maxFollowUps), ...reminders.slice(0, maxFollowUps)];
}

function askBackLine({ services, agent }: ToolContext, task: TaskView): string | undefined {
  const isOwnAsk = task.createdBy === agent.id && task.assigneeKind === 'human' && task.widget && !isQuest(task);
  if (!isOwnAsk || task.status !== 'dropped' || task.result?.answer !== undefined) return undefined;
  const summary = task.result?.summary ? ` (${brief(task.result.summary, 200)})` : '';
  return `My ask to ${memberDisplayName(services, assigneeOf(task))} ${quoted(task.title, 120)} was dropped without their answer${summary}. A question to the person never just disappears: does the work still need it? Then ask again (tasks.add for the person) or set the wait anew; otherwise close what waited on it with a line why.`;
}
