import { byteSizeText } from '../../../../common/sizes.ts';
import { Button } from '../../controls/button.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { fullTime } from '../../controls/time-texts.ts';
import type { AppLogEntry } from './activity-log.ts';
import { appActivityLog, summarizeActivity } from './activity-log.ts';

const resultWords = {
  pending: 'running',
  ok: '',
  error: 'failed',
  limited: 'refused: too many calls',
  'too-large': 'refused: too large',
  invalid: 'not understood',
};

export function AppActivity({ frame }: { frame: string }) {
  const { button, popover } = usePopover('dialog');
  return (
    <>
      <Button variant="ghost" {...button}>
        Activity
      </Button>
      <Popover {...popover} role="dialog" label="Mini-app activity" class="mini-app-activity" width={340}>
        {popover.open && <ActivityRows frame={frame} />}
      </Popover>
    </>
  );
}

function ActivityRows({ frame }: { frame: string }) {
  const rows = summarizeActivity(appActivityLog.value.filter((entry) => entry.frame === frame));
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled by the keyboard too.
    <div class="stack" tabIndex={0}>
      <small>
        {rows.length > 0
          ? 'What this mini-app asked the app to do · names and sizes only'
          : 'This mini-app has not called the app yet.'}
      </small>
      {rows.map((row, place) => (
        <div key={place} class="line">
          <div class="grow">
            {row.count > 1 ? `${row.label} ×${row.count}` : row.label}
            <small>{activityDetail(row)}</small>
          </div>
          <small title={fullTime(row.at)}>
            {new Date(row.at).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit', second: '2-digit' })}
          </small>
        </div>
      ))}
    </div>
  );
}

function activityDetail({ name, bytes, ms, result }: AppLogEntry): string {
  return [name, bytes < 0 ? 'size unknown' : byteSizeText(bytes), ms && `${ms} ms`, resultWords[result]]
    .filter(Boolean)
    .join(' · ');
}
