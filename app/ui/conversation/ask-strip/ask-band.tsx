import { humanId, systemId } from '../../../../common/ids.ts';
import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Button } from '../../controls/button.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { draftOf, setReplyTo } from '../../data/drafts/drafts.ts';
import { linePreview } from '../../data/lines/line-preview.ts';
import { authorName } from '../../data/organisation.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { canCall } from '../../foundation/link/session.ts';
import { composerPrefill } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { showMessage } from '../show-message.ts';
import './ask-band.css';

interface AskBandProps {
  chatId: string;
  todo: TaskRecord;
  inRoom: boolean;
  /** How many further asks wait. */
  more: number;
}
const maxQuickAnswers = 4;

export function AskBand({ chatId, todo, inRoom, more }: AskBandProps) {
  const { conversationId = chatId, messageId = '', createdBy } = todo;
  const asker = createdBy === humanId || createdBy === systemId ? undefined : createdBy;
  const chat = chatsById.get(conversationId);
  const where = conversationId === chatId ? '' : ` in ${chat ? chatTitle(chat) : 'its chat'}`;

  function answer(text = draftOf(conversationId).text): void {
    if (where) goTo.chat(conversationId);
    setReplyTo(conversationId, messageId);
    composerPrefill.value = { conversationId, text };
  }

  return (
    <section class="ask-strip" aria-label={inRoom ? 'Needs you' : 'Important question'}>
      <button
        type="button"
        class="question touch-target"
        title={`Show the question${where}`}
        onClick={() => showMessage(conversationId, messageId)}
      >
        {asker ? <AgentAvatar agentId={asker} size={22} /> : <span class="no-asker" />}
        <span class="ellipsis">
          {asker && <b>{authorName(asker)} </b>}
          {linePreview(todo.title, 160)}
        </span>
        {more > 0 && <small> · {more} more</small>}
      </button>
      {canCall('messages.send') && (
        <div class="answers">
          {quickAnswers(todo.widget).map((label, index) => (
            <Button key={index} title={`Reply "${label}"`} onClick={() => answer(label)}>
              <span class="ellipsis">{label}</span>
            </Button>
          ))}
          <Button variant="ghost" onClick={() => answer()}>
            Reply
          </Button>
        </div>
      )}
    </section>
  );
}

function quickAnswers(widget: JsonObject | undefined): string[] {
  const words = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  if (widget?.type === 'approve') return ['Yes', 'No'];
  if (widget?.type === 'confirm') return [words(widget.confirmLabel) || 'Done'];
  if (widget?.type !== 'choice' || !Array.isArray(widget.options)) return [];
  const labels = widget.options.map((option) => words(isPlainObject(option) ? option.label : option));
  return labels.filter(Boolean).slice(0, maxQuickAnswers);
}
