import { chatGroup } from '../../../../../common/chats/chat-list-rules.ts';
import type { MessageLevel } from '../../../../../common/chats/line-levels.ts';
import { hasMember } from '../../../../../common/chats/members.ts';
import { humanId } from '../../../../../common/ids.ts';
import { type Schedule, scheduleText } from '../../../../../common/records/schedule.ts';
import type { ScheduleSpec } from '../../../../../common/schedules/schedule-spec.ts';
import { resolveZone } from '../../../../../common/time/zone.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { activeMembers } from '../../../data/chats/chat-members.ts';
import { chatList, chatsById } from '../../../data/chats/chat-store.ts';
import { chatNames } from '../../../data/namesakes.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { chosenFor, saveScheduleEdit } from '../schedule-edit-params.ts';
import type { ScheduleForm } from '../schedule-form.ts';
import { formFromSchedule, nowScheduleForm } from '../schedule-form.ts';

/** With neither it is a new message. */
export interface ScheduleTarget {
  edit?: Schedule;
  copyOf?: Schedule;
}

/** What the form holds. Without `when`, the rule is one that the form cannot show. */
export interface ScheduleDraft {
  chatId: string;
  text: string;
  level: MessageLevel;
  /** The texts that were pasted into it. */
  pasted: readonly string[];
  when?: ScheduleForm;
}

export function firstScheduleDraft({ edit, copyOf }: ScheduleTarget): ScheduleDraft {
  const source = edit ?? copyOf;
  const [now, zone] = [Date.now(), resolveZone()];
  const chatId = source?.conversationId ?? scheduleChatOptions(source)[0]?.value ?? '';
  if (!source) return { chatId, text: '', level: 'normal', pasted: [], when: nowScheduleForm(now, zone) };
  const when = formFromSchedule(source.spec, now, zone);
  const { level, pasted } = chosenFor(source);
  return { chatId, text: scheduleText(source), level, pasted, when };
}

/** The chats that the owner can write in; the schedule's own stays a choice in any case. */
export function scheduleChatOptions(source: Schedule | undefined): { value: string; label: string }[] {
  const { ownerId = humanId, conversationId: own } = source ?? {};
  const offered = chatList.value.filter(
    (chat) => chatGroup(chat) === 'main' && (ownerId === humanId || hasMember(activeMembers(chat), ownerId)),
  );
  const itsChat = own && !offered.some(({ id }) => id === own) ? chatsById.get(own) : undefined;
  const options = [...chatNames(itsChat ? [itsChat, ...offered] : offered)].map(([value, label]) => ({ value, label }));
  return !own || options.some(({ value }) => value === own) ? options : [{ value: own, label: 'Its chat' }, ...options];
}

/** `spec` is absent when an edit keeps its rule. */
export async function saveScheduleDraft(
  { edit, copyOf }: ScheduleTarget,
  draft: ScheduleDraft,
  spec?: ScheduleSpec,
): Promise<void> {
  const { chatId, level, pasted } = draft;
  const body = draft.text.trim();
  if (edit) {
    await saveScheduleEdit(edit, { body, level, spec, pasted, conversationId: chatId || undefined });
  } else if (spec) {
    const { level: _, ...kept } = copyOf ? chosenFor(copyOf) : {};
    const priority = level === 'normal' ? undefined : level;
    const chosen = { ...kept, priority, pasted: pasted.length > 0 ? pasted : undefined };
    await rpc.call('messages.schedule', { ...chosen, conversationId: chatId, body, spec });
    showToast({ title: 'Message scheduled' }, 3000);
  }
}
