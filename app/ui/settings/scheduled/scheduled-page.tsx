import { useState } from 'preact/hooks';
import { humanId } from '../../../../common/ids.ts';
import type { ShownSchedule } from '../../../../common/records/schedule.ts';
import { Button } from '../../controls/button.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import type { ScheduleTarget } from '../../conversation/schedules/dialog/schedule-target.ts';
import { ScheduledMessageDialog } from '../../conversation/schedules/dialog/scheduled-message-dialog.tsx';
import { ScheduleHint, scheduleGroupTitle, scheduleLabel } from '../../conversation/schedules/schedule-hint.tsx';
import { groupSchedules, scheduleState } from '../../conversation/schedules/schedule-lists.ts';
import { scheduleList } from '../../data/lists.ts';
import { authorName } from '../../data/organisation.ts';
import { canCall } from '../../foundation/link/session.ts';
import { deleteSchedule, setScheduleActive } from '../../tasks/schedule-actions.ts';
import { ListState } from '../list-state.tsx';

export function ScheduledPage() {
  const { data, error, loading } = useList(scheduleList);
  const [target, setTarget] = useState<ScheduleTarget>();
  const own = groupSchedules(
    data.filter(({ ownerId }) => ownerId === humanId),
    'conversationId',
  );
  const others = groupSchedules(
    data.filter((schedule) => schedule.ownerId !== humanId && scheduleState(schedule) !== 'ended'),
    'ownerId',
  );
  const hint = 'Messages you set to go out later – once or on repeat – by chat';
  const add = (
    <Button variant="ghost" icon="plus" aria-haspopup="dialog" onClick={() => setTarget({})}>
      New message
    </Button>
  );
  return (
    <>
      <SettingsGroup id="settings-scheduled" title="Yours" hint={hint} actions={canCall('messages.schedule') && add}>
        <ListState loading={loading} error={error} empty={own.size === 0}>
          {others.size > 0 ? 'Nothing of your own' : 'Nothing scheduled'}
          <small>New message sets one up – or Schedule… in a chat's composer</small>
        </ListState>
      </SettingsGroup>
      {[...own].map(([chatId = '', schedules]) => (
        <SettingsGroup key={chatId} title={scheduleGroupTitle(chatId)}>
          {schedules.map((schedule) => (
            <ScheduledRow key={schedule.id} schedule={schedule} onOpen={setTarget} />
          ))}
        </SettingsGroup>
      ))}
      {[...others].map(([ownerId, schedules]) => (
        <SettingsGroup key={ownerId} title={authorName(ownerId)}>
          {schedules.map((schedule) => (
            <ScheduledRow key={schedule.id} schedule={schedule} onOpen={setTarget} withPlace />
          ))}
        </SettingsGroup>
      ))}
      <ScheduledMessageDialog target={target} onClose={() => setTarget(undefined)} />
    </>
  );
}

interface RowProps {
  schedule: ShownSchedule;
  onOpen(target: ScheduleTarget): void;
  withPlace?: boolean;
}

function ScheduledRow({ schedule, onOpen, withPlace }: RowProps) {
  const { active, kind } = schedule;
  const [label, switchLabel] = [scheduleLabel(schedule), active ? 'Pause' : 'Resume'];
  const [mayUpdate, mayDelete] = [canCall('schedules.update'), canCall('schedules.delete')];
  const toggle = () => setScheduleActive(schedule, !active);
  const edit = () => onOpen({ edit: schedule });
  const remove = () => deleteSchedule(schedule, label);
  const menu = sectionOf([
    mayUpdate && { label: switchLabel, onSelect: toggle },
    mayUpdate && { label: 'Edit', onSelect: edit },
    kind === 'message' &&
      canCall('messages.schedule') && { label: 'Duplicate…', onSelect: () => onOpen({ copyOf: schedule }) },
    mayDelete && { label: 'Delete', danger: true, onSelect: remove },
  ]);
  return (
    <SettingsRow
      label={label}
      hint={<ScheduleHint schedule={schedule} withPlace={withPlace} />}
      disabled={!active}
      menu={() => [menu]}
    >
      <Switch label={switchLabel} checked={active} disabled={!mayUpdate} onChange={toggle} />
      {mayUpdate && (
        <Button variant="ghost" aria-haspopup="dialog" onClick={edit}>
          Edit
        </Button>
      )}
      {mayDelete && (
        <Button variant="ghost" onClick={remove}>
          Delete
        </Button>
      )}
    </SettingsRow>
  );
}
