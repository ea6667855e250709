import { useState } from 'preact/hooks';
import type { ShownSchedule } from '../../../../../common/records/schedule.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useList } from '../../../controls/hooks/use-list.ts';
import { Fold } from '../../../controls/layout/fold.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { ScheduledMessageDialog } from '../../../conversation/schedules/dialog/scheduled-message-dialog.tsx';
import { ScheduleHint, scheduleLabel } from '../../../conversation/schedules/schedule-hint.tsx';
import { splitSchedules } from '../../../conversation/schedules/schedule-lists.ts';
import { scheduleList } from '../../../data/lists.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { scheduleMenu } from '../../../tasks/schedule-actions.ts';

export function AgentSchedules({ agentId }: { agentId: string }) {
  const { data, error } = useList(scheduleList);
  const { next, rest } = splitSchedules(data, agentId);
  const [edited, setEdited] = useState<ShownSchedule>();
  if (next.length + rest.length === 0) return error ? <EmptyState>Its schedules could not be read.</EmptyState> : null;
  const rows = (schedules: ShownSchedule[]) => (
    <Rows>
      {schedules.map((schedule) => (
        <AgentScheduleRow key={schedule.id} schedule={schedule} onEdit={() => setEdited(schedule)} />
      ))}
    </Rows>
  );
  return (
    <Group label="Schedules" title="Schedules">
      {rows(next)}
      {rest.length > 0 && <Fold label={`More (${rest.length})`}>{rows(rest)}</Fold>}
      <ScheduledMessageDialog target={edited && { edit: edited }} onClose={() => setEdited(undefined)} />
    </Group>
  );
}

function AgentScheduleRow({ schedule, onEdit }: { schedule: ShownSchedule; onEdit(): void }) {
  return (
    <SettingsRow
      label={scheduleLabel(schedule)}
      hint={<ScheduleHint schedule={schedule} withPlace />}
      menu={() => scheduleMenu(schedule, onEdit)}
    >
      {canCall('schedules.update') && (
        <Button variant="ghost" aria-haspopup="dialog" onClick={onEdit}>
          Edit
        </Button>
      )}
    </SettingsRow>
  );
}
