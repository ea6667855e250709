import type { MessageLevel } from '../../../../../../common/chats/line-levels.ts';
import { showToast, toastError } from '../../../../controls/notices/toasts.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { draftOf, flushDraft, updateDraft } from '../../../../data/drafts/drafts.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { saveScheduleEdit } from '../../../schedules/schedule-edit-params.ts';
import { scheduleFormKey, scheduleFromForm } from '../../../schedules/schedule-form.ts';
import { leaveScheduleMode, scheduleModeOf } from './schedule-mode.ts';

/** Makes the draft a scheduled message, or saves the one being edited. After a failure draft and form stay. */
export async function scheduleMessage(chat: Chat, as?: MessageLevel): Promise<void> {
  if (as) updateDraft(chat.id, { level: as });
  const mode = scheduleModeOf(chat.id);
  const { text, level, pasted } = draftOf(chat.id);
  const body = text.trim();
  if (!mode || !body) return;
  const { form, edit } = mode;
  try {
    const { spec, error } = scheduleFromForm(form, Date.now());
    if (!spec) throw new Error(error);
    if (edit) {
      const { schedule, original } = edit;
      const changedSpec = scheduleFormKey(form) === original ? undefined : spec;
      const { conversationId } = schedule;
      await saveScheduleEdit(schedule, { body, level, spec: changedSpec, conversationId, pasted });
      showToast({ title: 'Schedule updated' }, 3000);
    } else {
      await rpc.call('messages.schedule', {
        conversationId: chat.id,
        body,
        spec,
        priority: level === 'normal' ? undefined : level,
        pasted: pasted?.length ? pasted : undefined,
      });
      if (draftOf(chat.id).text === text) {
        updateDraft(chat.id, { text: '', level: 'normal', replyTo: undefined });
        flushDraft(chat.id);
      }
    }
    leaveScheduleMode(chat.id);
  } catch (error) {
    toastError(error, edit ? 'Could not update' : 'Could not schedule');
  }
}
