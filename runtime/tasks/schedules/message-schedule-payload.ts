import { type MessageLevel, storedLevel } from '../../../common/chats/line-levels.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { Schedule, SchedulePayload } from '../../../common/records/schedule.ts';
import { cutText } from '../../../common/text/cut-text.ts';

interface LineOptions {
  mentions: readonly string[];
  priority?: MessageLevel;
  ultra?: boolean;
}

export function scheduleTitle(text: string): string {
  return cutText(text, 60);
}

export function messageSchedulePayload(
  body: string,
  { mentions, priority: level = 'normal', ultra }: LineOptions,
): Pick<Schedule, 'kind' | 'title' | 'payload'> {
  const { priority, silent } = storedLevel(level);
  const payload = dropUndefined<SchedulePayload>({
    body,
    mentions: [...new Set(mentions)],
    priority: priority === 'normal' ? undefined : priority,
    silent: silent || undefined,
    ultra: ultra || undefined,
  });
  return { kind: 'message', title: scheduleTitle(body), payload };
}
