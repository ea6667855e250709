import { type MessageLevel, storedLevel } from '../../../common/chats/line-levels.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { MarkRange } from '../../../common/dictation/marks.ts';
import type { Schedule, SchedulePayload } from '../../../common/records/schedule.ts';
import { cutText } from '../../../common/text/cut-text.ts';

interface LineOptions {
  mentions: readonly string[];
  priority?: MessageLevel;
  ultra?: boolean;
  pasted: MarkRange[];
}

export function scheduleTitle(text: string): string {
  return cutText(text, 60);
}

export function messageSchedulePayload(
  body: string,
  { mentions, priority: level = 'normal', ultra, pasted }: LineOptions,
): Pick<Schedule, 'kind' | 'title' | 'payload'> {
  const { priority, silent } = storedLevel(level);
  const payload = dropUndefined<SchedulePayload>({
    body,
    mentions: [...new Set(mentions)],
    priority: priority === 'normal' ? undefined : priority,
    silent: silent || undefined,
    ultra: ultra || undefined,
    pasted: pasted.length > 0 ? pasted : undefined,
  });
  return { kind: 'message', title: scheduleTitle(body), payload };
}
