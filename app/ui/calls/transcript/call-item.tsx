import './call-item.css';
import './call-transcript.css';
import { useState } from 'preact/hooks';
import { callStateAt, isCallOpen } from '../../../../common/calls/call-state.ts';
import { callRecordOf } from '../../../../common/chats/call-lines.ts';
import type { CallLine, CallRecord } from '../../../../common/records/call.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { classes } from '../../controls/classes.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { timeOfDay } from '../../controls/time-texts.ts';
import { useNow } from '../../controls/use-now.ts';
import { LazyMessageAttachments } from '../../conversation/attachments/lazy-attachments.ts';
import { MessageBody } from '../../conversation/chat-view/message-list/message-row/body/message-body.tsx';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import type { Line } from '../../data/lines/line.ts';
import { findLine } from '../../data/lines/lines-store.ts';
import { agentRecords } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import {
  callListLine,
  callRowLine,
  callStateWhen,
  callSummaryText,
  summaryLines,
} from '../labels/call-record-texts.ts';
import { isCallLost } from '../recent/recent-calls.ts';
import { callInChat, openCallView } from '../state/call-store.ts';

const nameOf = (agentId: string) => agentRecords.get(agentId)?.name;

/** A call in its chat: the way back to it while it runs here, and later to what was said. */
export function CallItem({ message }: { message: Line }) {
  const record = callRecordOf(message);
  return record ? <RecordItem record={record} chatId={message.conversationId} /> : null;
}

function RecordItem({ record, chatId }: { record: CallRecord; chatId: string }) {
  const now = useNow(hasChangingWords(record) ? secondMs : minuteMs);
  const [open, setOpen] = useState(false);
  const lost = !rpc.isOpen || isCallLost(record.id);
  const callState = callStateAt(record, now);
  const isLive = !lost && isCallOpen(callState);
  // Of a call that another PC holds, there is no view here.
  const hasView = isVoiceActive(chatId) && callInChat(chatId)?.callId === record.id;
  const leadsBack = !lost && callState === 'running' && hasView;
  const { state, when } = callStateWhen(record, now, lost);
  const summary = callSummaryText(record, now);
  const chat = chatsById.get(chatId);

  return (
    <>
      <button
        type="button"
        class={classes('call-item touch-target', isLive && 'live')}
        title={callRowLine(record, now, record.ring && nameOf(record.ring.by), lost)}
        aria-haspopup={leadsBack ? undefined : 'dialog'}
        onClick={() => (leadsBack ? (openCallView.value = record.id) : setOpen(true))}
      >
        <Icon name="phone" size={16} />
        <span class="grow">
          <b class={classes(callState === 'missed' && 'missed')}>{state}</b> <span class="muted">{when}</span>
          {summary && <small class={classes(summary === record.summary?.text && 'told')}>{summary}</small>}
        </span>
        <span class="link">{leadsBack ? 'Back to call' : 'Transcript'}</span>
      </button>
      <Dialog
        open={open}
        onClose={() => setOpen(false)}
        width={520}
        title={callListLine(record, nameOf, chat && chatTitle(chat), now)}
      >
        <CallTranscript record={record} chatId={chatId} />
      </Dialog>
    </>
  );
}

/** It counts its seconds, or waits for its summary. */
function hasChangingWords({ endedAt }: CallRecord): boolean {
  return endedAt === undefined || Date.now() < endedAt + minuteMs;
}

function CallTranscript({ record, chatId }: { record: CallRecord; chatId: string }) {
  const { summary, lines } = record;
  const facts = summaryLines(record);
  return (
    <div class="call-transcript">
      {summary?.text && <p>{summary.text}</p>}
      {facts.length > 0 && (
        <ul>
          {facts.map((fact) => (
            <li key={fact}>{fact}</li>
          ))}
        </ul>
      )}
      {lines.length === 0 && <EmptyState>Nothing said.</EmptyState>}
      <ol>
        {lines.map((line) => (
          <SpokenLine key={line.messageId || line.at} line={line} chatId={chatId} />
        ))}
      </ol>
    </div>
  );
}

/** As its message stands in the chat, or as the call noted it once that is deleted or out of reach. */
function SpokenLine({ line: { at, from, name, text, messageId }, chatId }: { line: CallLine; chatId: string }) {
  const message = findLine(chatId, messageId);
  return (
    <li class={from.startsWith('agent:') ? 'agent' : 'person'}>
      <b>{name}</b> <time>{timeOfDay(at)}</time>
      {message?.body ? <MessageBody message={message} /> : <p>{text}</p>}
      {message && message.attachments.length > 0 && (
        <LazyMessageAttachments attachments={message.attachments} line={message} />
      )}
    </li>
  );
}
