import { lineLevels, type MessageLevel, messageLevel } from '../../../../common/chats/line-levels.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import { type ChosenForMessage, type Schedule, scheduleText } from '../../../../common/records/schedule.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { errorDetails } from '../../foundation/link/rpc-error.ts';

interface ScheduleEdit {
  body: string;
  level: MessageLevel;
  conversationId?: string;
  spec?: ScheduleSpec;
  pasted: readonly string[] | undefined;
}

/** What its writer has chosen, which the page shows, changes and copies. Whom it names is read from its text. */
export function chosenFor(schedule: Schedule) {
  const { mentions: _, pasted = [], priority, silent, ultra, ...others }: ChosenForMessage = schedule.payload;
  others satisfies NothingElse;
  const text = scheduleText(schedule);
  return {
    level: messageLevel({ priority, silent }),
    ultra,
    pasted: pasted.map(({ start, end }) => text.slice(start, end)),
  };
}

/** Nothing for one like most. */
export function scheduleLevelLabel(schedule: Schedule): string {
  const { level } = chosenFor(schedule);
  return level === 'normal' ? '' : lineLevels[level].label;
}

/** What somebody else has written since the person began, and they were told of: their next save replaces that. */
const toldSince = new WeakMap<Schedule, string>();

/** `schedule`: as the person began to change it. */
export async function saveScheduleEdit(schedule: Schedule, edit: ScheduleEdit): Promise<void> {
  const changes = scheduleEditParams(schedule, edit);
  if (!changes) return;
  const over = changes.body && (toldSince.get(schedule) ?? scheduleText(schedule));
  try {
    await rpc.call('schedules.update', { ...changes, over });
  } catch (error) {
    const { text } = errorDetails(error);
    if (typeof text === 'string') toldSince.set(schedule, text);
    throw error;
  }
}

/** What `schedules.update` needs to hear of an edit; nothing when it changes nothing. */
export function scheduleEditParams(schedule: Schedule, edit: ScheduleEdit): Sent<'schedules.update'> | undefined {
  const changed = <Value>(next: Value, old: Value) => (next === old ? undefined : next);
  const body = changed(edit.body.trim(), scheduleText(schedule));
  if (body === '') return undefined;
  const conversationId = changed(edit.conversationId, schedule.conversationId);
  const ofMessage = schedule.kind === 'message' && {
    pasted: body && edit.pasted?.length ? edit.pasted : undefined,
    conversationId,
    priority: changed(edit.level, chosenFor(schedule).level),
  };
  const rule = edit.spec && { spec: edit.spec, runs: schedule.runs };
  const changes = dropUndefined({ body, ...rule, ...ofMessage });
  return Object.keys(changes).length > 0 ? { id: schedule.id, ...changes } : undefined;
}
