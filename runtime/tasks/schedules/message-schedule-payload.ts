import { type MessageLevel, storedLevel } from '../../../common/chats/line-levels.ts';
import type { EachField } from '../../../common/columns.ts';
import type { MarkRange } from '../../../common/dictation/marks.ts';
import type { ChosenForMessage, Schedule } from '../../../common/records/schedule.ts';
import { cutText } from '../../../common/text/cut-text.ts';

interface Chosen {
  mentions: readonly string[];
  priority: MessageLevel | undefined;
  ultra: boolean | undefined;
  pasted: MarkRange[];
}

export function scheduleTitle(text: string): string {
  return cutText(text, 60);
}

/** It holds each choice, so that an edit takes away what is chosen no more. */
export function messageSchedulePayload(
  body: string,
  { mentions, priority: level = 'normal', ultra, pasted }: Chosen,
): Pick<Schedule, 'kind' | 'title' | 'payload'> {
  const { priority, silent } = storedLevel(level);
  const chosen: EachField<ChosenForMessage> = {
    mentions: [...new Set(mentions)],
    priority: priority === 'normal' ? undefined : priority,
    silent: silent || undefined,
    ultra: ultra || undefined,
    pasted: pasted.length > 0 ? pasted : undefined,
  };
  return { kind: 'message', title: scheduleTitle(body), payload: { body, ...chosen } };
}
