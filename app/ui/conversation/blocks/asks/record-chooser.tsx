import { lazyView } from '../../../controls/lazy.tsx';
import { Spinner } from '../../../controls/spinner.tsx';
import { limitedApp } from '../../../foundation/platform.ts';
import type { RecordWidgetProps } from './record-widget.tsx';

const LazyRecordWidget = lazyView(
  async () => (await import('./record-widget.tsx')).RecordWidget,
  () => <Spinner />,
);

export function RecordChooser(props: RecordWidgetProps) {
  if (limitedApp && props.block.mode !== 'video') {
    return <p role="status">Audio recording is unavailable in this iPhone app.</p>;
  }
  return <LazyRecordWidget {...props} />;
}
