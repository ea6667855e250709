import { Fragment } from 'preact';
import type { ScheduleRun, ShownSchedule } from '../../../../common/records/schedule.ts';
import { Fold } from '../../controls/layout/fold.tsx';
import { fullTime, runTimeLabel } from '../../controls/time-texts.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { scheduleState } from './schedule-lists.ts';

const runResults: Record<ScheduleRun['status'], string> = {
  'wake-queued': 'Wake queued',
  sent: 'Message sent',
  missed: 'Missed',
  skipped: 'Skipped',
  failed: 'Failed',
};

/** When a schedule runs next, and what became of its last runs. */
export function ScheduleTiming({ schedule }: { schedule: ShownSchedule }) {
  const { recentRuns = [] } = schedule;
  return (
    <>
      <small>
        <NextRuns schedule={schedule} />
      </small>
      {recentRuns.length > 0 && (
        <Fold label={pcText('Last runs on this PC')}>
          {recentRuns.map((run, index) => (
            <small key={index}>{runText(run)}</small>
          ))}
        </Fold>
      )}
    </>
  );
}

const scheduleStateTexts = { none: 'No next run', paused: 'Paused', ended: 'Ended' };

function NextRuns({ schedule }: { schedule: ShownSchedule }) {
  const { nextAt = 0, nextRuns = [] } = schedule;
  const state = scheduleState(schedule);
  if (state !== 'next') return scheduleStateTexts[state];
  const times = nextRuns.length > 1 ? nextRuns : [nextAt];
  return times.map((at, index) => (
    <Fragment key={at}>
      {index > 0 ? ' · ' : times.length > 1 ? 'Next runs: ' : 'Next '}
      <time title={fullTime(at)}>{runTimeLabel(at)}</time>
    </Fragment>
  ));
}

function runText({ status, plannedAt, handledAt, reason }: ScheduleRun): string {
  const [planned, at] = [fullTime(plannedAt), fullTime(status === 'missed' ? plannedAt : handledAt)];
  return [at, runResults[status], reason].filter(Boolean).join(' · ') + (at === planned ? '' : ` (planned ${planned})`);
}
