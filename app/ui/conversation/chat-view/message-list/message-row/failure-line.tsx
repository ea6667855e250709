import { Button } from '../../../../controls/button.tsx';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { Fold } from '../../../../controls/layout/fold.tsx';
import type { Line } from '../../../../data/lines/line.ts';
import { mayCall } from '../../../../data/may-change.ts';
import { activeAgentsById } from '../../../../data/organisation.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../foundation/link/session.ts';
import { AgentModelPicker } from './agent-model-picker.tsx';

export function FailureLine({ message }: { message: Line }) {
  const { state, meta } = message;
  const required = meta.modelContextRequired ?? 0;
  if (state === 'failed' && Number.isSafeInteger(required) && required > 0) return <ModelTooSmall message={message} />;
  return (
    <div class={`failure-line ${state}`}>
      <Icon name={state === 'failed' ? 'warning-circle' : 'stop-circle'} size={16} />
      <span>{meta.error || (state === 'failed' ? 'Failed' : 'Stopped')}</span>
      <RetryButton messageId={message.id} />
    </div>
  );
}

function ModelTooSmall({ message: { id, authorId, meta } }: { message: Line }) {
  const author = activeAgentsById.value.get(authorId);
  const agent = author && mayCall(author, 'models.setPolicy') && author;
  return (
    <div class="model-too-small" role="status">
      <p class="failure-line failed">
        <Icon name="warning-circle" size={16} />
        This model is too small for this task
      </p>
      <div class="line wrap">
        {agent ? 'Pick a bigger model, then press Retry.' : 'Ask for a bigger model, then press Retry.'}
        {agent && (
          <AgentModelPicker
            agent={agent}
            label="Choose model"
            required={meta.modelContextRequired}
            rejected={meta.modelContextRejected}
          />
        )}
        <RetryButton messageId={id} />
      </div>
      {meta.error && <Fold label="Details">{meta.error}</Fold>}
    </div>
  );
}

function RetryButton({ messageId }: { messageId: string }) {
  const [retrying, run] = useBusyAction();
  if (!canCall('messages.retry')) return null;
  return (
    <Button disabled={retrying} onClick={() => run(() => rpc.call('messages.retry', { messageId }), 'Retry failed')}>
      Retry
    </Button>
  );
}
