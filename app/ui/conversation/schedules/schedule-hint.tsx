import { type Schedule, type ShownSchedule, scheduleText } from '../../../../common/records/schedule.ts';
import { isRepeatSpec } from '../../../../common/schedules/schedule-spec.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { archivedPartnerText } from '../../data/chats/archived-partner.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { linePreview } from '../../data/lines/line-preview.ts';
import { scheduleLevelLabel } from './schedule-edit-params.ts';
import { scheduleRuleText } from './schedule-phrase.ts';
import { ScheduleTiming } from './schedule-timing.tsx';

export function scheduleLabel(schedule: Schedule): string {
  return linePreview(scheduleText(schedule), 120);
}

export function scheduleGroupTitle(chatId: string | undefined): string {
  const chat = chatId ? chatsById.get(chatId) : undefined;
  return chat ? chatTitle(chat) : 'Other chat';
}

/** Under a schedule's text: its rule and level, then its timing. */
export function ScheduleHint({ schedule, withPlace }: { schedule: ShownSchedule; withPlace?: boolean }) {
  const { kind, conversationId = '', spec, active } = schedule;
  const chat = active && kind === 'message' ? chatsById.get(conversationId) : undefined;
  const archived = chat && archivedPartnerText(chat);
  const line = presentTexts([
    withPlace && (kind === 'reminder' ? 'Reminder' : `In ${scheduleGroupTitle(conversationId)}`),
    isRepeatSpec(spec) && scheduleRuleText(spec),
    kind === 'message' && scheduleLevelLabel(schedule),
  ]).join(' · ');
  return (
    <>
      {line}
      {archived && <small class="toned tone-warn">{archived}</small>}
      <ScheduleTiming schedule={schedule} />
    </>
  );
}
