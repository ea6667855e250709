import { throwBadRequest } from '../../../../common/errors.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { needWord } from '../../next-model.ts';
import type { NeedKind } from '../../routing/route-request.ts';

export interface ModelSetArgs {
  need?: NeedKind;
  model?: string;
  effort?: Effort;
  temperature?: number;
  for?: 'next_step' | 'task';
  task?: string;
  now?: boolean;
  reason?: string;
}

/** What an agent asks for. At most one of `model`, `need` and `auto` is set. */
export interface Wish extends Omit<ModelSetArgs, 'for' | 'task'> {
  auto: boolean;
  /** The task whose every turn it is for. */
  task?: Task;
}

const otherWays = 'I name one of mine with task: "<id>" (tasks.list), or keep it for my next step here.';
const noTaskText =
  'This turn has no task of mine – I name it with task: "<id>" (tasks.list), or keep it for my next step here.';

export function readWish({ for: scope, task, ...args }: ModelSetArgs, context: ToolContext): Wish {
  const named = args.model?.trim() || undefined;
  if (named && args.need) throwBadRequest('Give a need or a model, not both.');
  const need = args.need ?? needWord(named ?? '');
  const auto = named?.toLowerCase() === 'auto';
  if (!named && !need && !args.effort && args.temperature === undefined) {
    throwBadRequest('Give a need, a model, an effort and/or a temperature.');
  }
  return {
    ...args,
    need,
    auto,
    model: need || auto ? undefined : named,
    task: task || scope === 'task' ? ownTask(context, task) : undefined,
  };
}

function ownTask({ services, agent, runId, taskId }: ToolContext, named: string | undefined): Task {
  const id = named ?? taskId;
  const task = id ? services.tasks.repo.get(id) : undefined;
  const isHidden = task && colleagueView(services, runId)?.sees(task) === false;
  if (!task || isHidden) throwBadRequest(named ? `No task ${named} – ${otherWays}` : noTaskText);
  if (isClosedStatus(task.status)) {
    throwBadRequest(`Task ${id} is finished – my next step here takes it with for: "next_step".`);
  }
  const { assigneeId } = task;
  if (assigneeId && assigneeId !== agent.id && task.id !== taskId) {
    throwBadRequest(
      `Task ${id} is ${memberDisplayName(services, assigneeId)}'s – a request of mine reaches my own turns; for work I give on, tasks.add and tasks.update with for take its effort.`,
    );
  }
  return task;
}
