import { useState } from 'preact/hooks';
import { Button } from '../../../../controls/button.tsx';
import { Icon } from '../../../../controls/icon.tsx';
import type { Line } from '../../../../data/lines/line.ts';
import { canCall } from '../../../../foundation/link/session.ts';
import { retryMessage } from './retry-message.ts';

export function FailureLine({ message: { id, state, meta } }: { message: Line }) {
  const [retrying, setRetrying] = useState(false);
  const failed = state === 'failed';

  async function retry(): Promise<void> {
    setRetrying(true);
    await retryMessage(id);
    setRetrying(false);
  }

  return (
    <div class={`failure-line ${state}`}>
      <Icon name={failed ? 'warning-circle' : 'stop-circle'} size={16} />
      {meta.error || (failed ? 'Failed' : 'Stopped')}
      {canCall('messages.retry') && (
        <Button disabled={retrying} onClick={retry}>
          Retry
        </Button>
      )}
    </div>
  );
}
