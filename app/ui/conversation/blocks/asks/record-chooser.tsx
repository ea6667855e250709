import { lazyView } from '../../../controls/lazy.tsx';
import { Spinner } from '../../../controls/spinner.tsx';
import { limitedApp } from '../../../foundation/platform.ts';
import { canRecord } from '../../../voice/devices/can-record.ts';
import type { RecordWidgetProps } from './record-widget.tsx';

const meanwhile = () => <Spinner />;
const LazyRecordWidget = lazyView(async () => (await import('./record-widget.tsx')).RecordWidget, meanwhile);
const LazyVoiceOver = lazyView(
  async () => (await import('../../../voice/voice-over/voice-over-recorder.tsx')).VoiceOverRecorder,
  meanwhile,
);

export function RecordChooser(props: RecordWidgetProps) {
  const { mode, video, fileId } = props.block;
  if (limitedApp && mode !== 'video') return <p role="status">Audio recording is unavailable in this iPhone app.</p>;
  if ((video || fileId) && canRecord('audio')) return <LazyVoiceOver {...props} />;
  return <LazyRecordWidget {...props} />;
}
