import './call-item.css';
import { useState } from 'preact/hooks';
import { callStateAt, isCallOpen } from '../../../../common/calls/call-state.ts';
import { callRecordOf } from '../../../../common/chats/call-lines.ts';
import type { CallRecord } from '../../../../common/records/call.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { useNow } from '../../controls/use-now.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import type { Line } from '../../data/lines/line.ts';
import { agentRecords } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { callListLine, callRowLine, callStateWhen, callSummaryText } from '../labels/call-record.ts';
import { isCallLost } from '../recent/recent-calls.ts';
import { callInChat, openCallView } from '../state/call-store.ts';
import { CallTranscript } from './call-transcript.tsx';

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
