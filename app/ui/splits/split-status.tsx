import type { SplitPartView } from '../../../common/records/split.ts';
import { Icon } from '../controls/icon.tsx';
import type { IconName } from '../controls/icon-names.ts';
import { Spinner } from '../controls/spinner.tsx';
import type { Tone } from '../controls/tone.ts';
import './split-status.css';

export const splitStatuses: Record<SplitPartView['status'], { word: string; tone: Tone; icon?: IconName }> = {
  pending: { word: 'Waiting', tone: 'default', icon: 'hourglass-simple' },
  queued: { word: 'Queued', tone: 'default', icon: 'hourglass-simple' },
  running: { word: 'Running', tone: 'default' },
  done: { word: 'Done', tone: 'ok', icon: 'check-circle' },
  failed: { word: 'Failed', tone: 'error', icon: 'warning-circle' },
  stopped: { word: 'Stopped', tone: 'warn', icon: 'stop-circle' },
  skipped: { word: 'Skipped', tone: 'default', icon: 'arrow-right' },
};

export function SplitStatusIcon({ status, size = 16 }: { status: SplitPartView['status']; size?: number }) {
  const { word, icon, tone } = splitStatuses[status];
  return (
    <span class={tone === 'default' ? 'split-status muted' : `split-status toned tone-${tone}`}>
      {icon ? <Icon name={icon} size={size} title={word} /> : <Spinner size={size - 2} label={word} />}
    </span>
  );
}
