import { isPersonTextLine } from '../../../../../../common/chats/line-rules.ts';
import { hintFor } from '../../../../../../common/chats/members.ts';
import { textOrUndefined } from '../../../../../../common/columns.ts';
import { Button } from '../../../../controls/button.tsx';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { Fold } from '../../../../controls/layout/fold.tsx';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { brokenOffText } from '../../../../data/lines/line-preview.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { mayCall } from '../../../../data/may-change.ts';
import { modelName } from '../../../../data/models.ts';
import { activeAgentsById } from '../../../../data/organisation.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../foundation/link/session.ts';
import { chatModelOf } from '../../composer/model/chat-model.ts';
import { AgentModelPicker } from './agent-model-picker.tsx';

export function FailureLine({ message }: { message: Line }) {
  const { state, meta } = message;
  const required = meta.modelContextRequired ?? 0;
  if (state === 'failed' && Number.isSafeInteger(required) && required > 0) return <ModelTooSmall message={message} />;
  return (
    <div class={`failure-line ${state}`}>
      <Icon name={state === 'failed' ? 'warning-circle' : 'stop-circle'} size={16} />
      <span>{brokenOffText(message)}</span>
      <RetryButton message={message} />
    </div>
  );
}

function ModelTooSmall({ message }: { message: Line }) {
  const { authorId, meta } = message;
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
        <RetryButton message={message} />
      </div>
      {meta.error && <Fold label="Details">{brokenOffText(message)}</Fold>}
    </div>
  );
}

function RetryButton({ message }: { message: Line }) {
  const [retrying, run] = useBusyAction();
  if (!canCall('messages.retry')) return null;
  const model = newlyPicked(message);
  const name = model && (model === 'auto' ? 'Auto' : modelName(model));
  return (
    <Button
      disabled={retrying}
      onClick={() => run(() => rpc.call('messages.retry', { messageId: message.id, model }), 'Retry failed')}
    >
      {name ? `Retry with ${name}` : 'Retry'}
    </Button>
  );
}

/** What the person has picked since they wrote the line that got no answer. */
function newlyPicked({ authorId, conversationId, seq, meta }: Line): string | undefined {
  const chat = chatsById.get(conversationId);
  const asked = linesOf(conversationId).findLast((line) => line.seq < seq && isPersonTextLine(line));
  if (!chat || !asked) return undefined;
  const inChat = chatModelOf(chat.settings, authorId) ?? 'auto';
  // A bigger one is picked for the agent.
  const isTooSmall = inChat !== 'auto' && inChat === meta.modelContextRejected;
  const now = isTooSmall ? (textOrUndefined(activeAgentsById.value.get(authorId)?.modelPolicy?.pin) ?? inChat) : inChat;
  return now === (hintFor(asked.meta.modelHint, authorId)?.modelId ?? 'auto') ? undefined : now;
}
