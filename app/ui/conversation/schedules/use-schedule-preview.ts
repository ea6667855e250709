import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { isRepeatSpec } from '../../../../common/schedules/schedule-spec.ts';
import { useAnswerAtRest } from '../../controls/hooks/use-answer-at-rest.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

export interface SchedulePreview {
  at?: number;
  error?: string;
}

/** When a repeating rule would run first. */
export function useSchedulePreview(spec: ScheduleSpec | undefined): SchedulePreview {
  const asked = spec && isRepeatSpec(spec) && canCall('schedules.preview') ? spec : undefined;
  const { data, error } = useAnswerAtRest(asked, (spec) => rpc.call('schedules.preview', { spec, count: 1 }));
  return data?.times.length === 0 ? { error: 'This schedule never runs.' } : { at: data?.times[0], error };
}
