import { blockSpec, isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { newBlock } from '../../../common/blocks/normalize/normalize-block.ts';
import { timerTime, writtenTime } from '../../../common/blocks/values/timer-time.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Task } from '../../../common/records/task.ts';
import { lastInstant } from '../../../common/schedules/schedule-spec.ts';
import { repeatPresetSpec, repeatPresets } from '../../../common/tasks/todo-repeat.ts';
import { minuteMs } from '../../../common/time/durations.ts';

/** Prepares the widget of a person's to-do. A timer gets its fixed time, which is also the to-do's `at`. */
export function checkTodoWidget(
  given: JsonObject,
  now: number,
  author: string,
  zone: string,
): { widget: JsonObject; at?: number } {
  const widget = author === humanId || author === systemId ? given : askWidget(given);
  const at = widget.type === 'timer' ? storable(timerTime(widget, now, zone)) : undefined;
  if (at === undefined) return { widget };

  const preset = repeatPresets.find((word) => word === widget.repeat);
  const repeat = preset && { repeat: repeatPresetSpec(preset, at, zone) };
  return { widget: { ...widget, at: new Date(at).toISOString(), ...repeat }, at };
}

/** The time that a text names for a to-do. */
export function todoTime(written: unknown, now: number, zone: string): number | undefined {
  return storable(writtenTime(written, now, zone));
}

/** Nothing for a time that no calendar can show. */
function storable(when: number | undefined): number | undefined {
  return when === undefined || when < 0 || when > lastInstant ? undefined : Math.round(when);
}

/** A person's to-do that is put at a time already past must not ring for it. Writes the task in place. */
export function markRungWhenPast(task: Task, previous: Task | undefined, now: number): void {
  if (task.assigneeKind !== 'human' || task.at === undefined || task.at === previous?.at) return;
  if (task.at < now - minuteMs) task.ledger.ringedAt = Math.max(task.ledger.ringedAt ?? 0, now);
}

function askWidget(given: JsonObject): JsonObject {
  const result = newBlock(given);
  if (!result.ok) {
    const type = typeof given.type === 'string' ? given.type : 'widget';
    const signature = blockSpec(result.type ?? type)?.signature;
    refuseWidget(`Invalid ${type} widget: ${result.error}.${signature ? ` Its shape: ${signature}` : ''}`);
  }
  if (!isAskBlock(result.block)) refuseWidget(`A to-do needs an ask widget, not "${result.block.type}".`);
  const { todo: _, ...widget } = result.block;
  return widget;
}

function refuseWidget(message: string): never {
  throw new OstrelError('bad_request', message, { details: { param: 'widget' } });
}
