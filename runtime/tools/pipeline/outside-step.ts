import { attempt } from '../../../common/attempt.ts';
import type { JsonObject } from '../../../common/json.ts';
import { noLongerMineNote } from '../../tasks/work/taken/taken-task-note.ts';
import { howTaskLeft } from '../../tasks/work/taken/task-left.ts';
import type { ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';

/** An agent whose task was taken from it may still read, talk and tidy up, but no longer act on the world for it. */
export function outsideStepRefusal(tool: ToolDefinition, args: JsonObject, context: ToolContext): string | undefined {
  const { services, agent, taskId = context.split?.parentTaskId } = context;
  if (!taskId || insideStep(tool, args)) return undefined;
  const task = attempt(() => services.tasks.repo.get(taskId));
  const left = task && howTaskLeft(task, agent.id);
  return left && `Refused: ${tool.name} is an outside step. ${noLongerMineNote(services, task, left)}`;
}

function insideStep({ name, category }: ToolDefinition, { action }: JsonObject): boolean {
  if (/^(tasks|chat)\./.test(name) || name === 'browser.tabs') return true;
  if (name === 'computer.act') return action === 'window_close' || action === 'window_minimize';
  return name !== 'browser.open' && (category === 'read' || category === 'think');
}
