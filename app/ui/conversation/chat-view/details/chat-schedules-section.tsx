import { humanId } from '../../../../../common/ids.ts';
import type { ShownSchedule } from '../../../../../common/records/schedule.ts';
import { isRepeatSpec } from '../../../../../common/schedules/schedule-spec.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { resolveZone } from '../../../../../common/time/zone.ts';
import { classes } from '../../../controls/classes.ts';
import { useList } from '../../../controls/hooks/use-list.ts';
import { Icon } from '../../../controls/icon.tsx';
import { ListHeading } from '../../../controls/layout/list-row.tsx';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { scheduleList } from '../../../data/lists.ts';
import { authorName } from '../../../data/organisation.ts';
import { coarsePointer, compactLayout } from '../../../foundation/layout.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { chatPanel } from '../../../foundation/page-signals.ts';
import { deleteSchedule, setScheduleActive } from '../../../tasks/schedule-actions.ts';
import { scheduleLevelLabel } from '../../schedules/schedule-edit-params.ts';
import { isEditableMessageSchedule } from '../../schedules/schedule-form.ts';
import { bySchedule } from '../../schedules/schedule-lists.ts';
import { scheduleRuleText } from '../../schedules/schedule-phrase.ts';
import { ScheduleTiming } from '../../schedules/schedule-timing.tsx';
import { editScheduleInComposer } from '../composer/schedule/open-schedule-mode.ts';
import { DetailsRow } from './details-row.tsx';

const scheduleKinds = {
  message: { icon: 'chat-text', label: 'Send later' },
  reminder: { icon: 'bell', label: 'Reminder' },
} as const;

export function ChatSchedulesSection({ conversationId }: { conversationId: string }) {
  const { data, error, loading } = useList(scheduleList);
  const schedules = data.filter((schedule) => schedule.conversationId === conversationId).sort(bySchedule);
  const note =
    schedules.length > 0
      ? !coarsePointer.value && 'Right-click a row to pause, edit or delete it.'
      : 'Nothing scheduled. Use Schedule… in the composer, or ask an agent.';
  return (
    <section aria-label="Scheduled">
      <ListHeading>Scheduled</ListHeading>
      <ul>
        {schedules.map((schedule) => (
          <ScheduleRow key={schedule.id} schedule={schedule} />
        ))}
      </ul>
      {loading ? <Spinner size={16} /> : <small>{error ?? note}</small>}
    </section>
  );
}

function ScheduleRow({ schedule }: { schedule: ShownSchedule }) {
  const { title, kind, spec, ownerId, active } = schedule;
  const { icon, label } = scheduleKinds[kind] ?? scheduleKinds.message;
  const meta = presentTexts([scheduleLevelLabel(schedule), ownerId !== humanId && authorName(ownerId)]).join(' · ');
  return (
    <DetailsRow
      name={title}
      class={classes('schedule', !active && 'paused')}
      lead={<Icon name={icon} title={label} />}
      menu={scheduleMenu(schedule)}
    >
      <b>{title}</b>
      {isRepeatSpec(spec) && <small>{scheduleRuleText(spec, { tz: resolveZone(spec.tz) })}</small>}
      {meta && <small>{meta}</small>}
      <ScheduleTiming schedule={schedule} />
    </DetailsRow>
  );
}

function scheduleMenu(schedule: ShownSchedule): MenuSection {
  const { active } = schedule;
  const canUpdate = canCall('schedules.update');

  function edit(): void {
    if (editScheduleInComposer(schedule) && compactLayout.value) chatPanel.value = null;
  }

  return sectionOf([
    canUpdate && { label: active ? 'Pause' : 'Resume', onSelect: () => setScheduleActive(schedule, !active) },
    canUpdate && isEditableMessageSchedule(schedule, Date.now(), resolveZone()) && { label: 'Edit', onSelect: edit },
    canCall('schedules.delete') && { label: 'Delete', danger: true, onSelect: () => deleteSchedule(schedule) },
  ]);
}
