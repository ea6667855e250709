import '../call-marks.css';
import './call-pill.css';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { useNow } from '../../controls/use-now.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { sharedView } from '../../voice/snapshots/shared-view.ts';
import { microphoneMuted, setMicrophoneMuted } from '../../voice/talk/talk-state.ts';
import { hangUp } from '../enter/enter-call.ts';
import { talkNotes } from '../enter/talk-notes.ts';
import { shareLabel } from '../labels/call-phase.ts';

interface CallPillProps {
  conversationId: string;
  words(now: number): string;
  /** The agents' work, by the person. */
  stopped?: boolean;
  /** Somebody is still being called. */
  rings?: boolean;
  onOpen(): void;
}

/** The way back to a call that is not open. */
export function CallPill({ conversationId, words, stopped = false, rings = false, onOpen }: CallPillProps) {
  const now = useNow(secondMs);
  const muted = microphoneMuted.value;
  const view = sharedView.value;
  const shown = view?.conversationId === conversationId ? view.kind : undefined;
  const chat = chatsById.get(conversationId);
  const unread = chat?.settings.room && chat.unread > 0 ? chat.unread : 0;
  // Nothing else tells it to whoever looks at something else meanwhile.
  const { hint, silent } = talkNotes(conversationId, rings);
  const note = hint ?? silent;
  const marks = [stopped && '(work stopped)', shown && `(sharing your ${shown})`];
  const label = presentTexts(['Back to the call', ...marks]).join(' ');
  return (
    <div class={classes('call-pill', stopped && 'stopped')}>
      <button type="button" aria-label={label} title={note} onClick={onOpen}>
        <i class="live-mark" />
        <span class="ellipsis">{note ?? words(now)}</span>
        {shown && <Icon name={shown === 'screen' ? 'monitor' : 'camera'} size={14} title={shareLabel(shown).what} />}
        {unread > 0 && <span class="count">{unread} unread</span>}
        {stopped && (
          <span class="line">
            <Icon name="stop" size={14} />
            Stopped
          </span>
        )}
      </button>
      <IconButton
        icon="microphone"
        size="small"
        label={muted ? 'Unmute' : 'Mute'}
        pressed={muted}
        onClick={() => setMicrophoneMuted(!muted)}
      />
      <IconButton
        class="tone-error"
        icon="phone-disconnect"
        size="small"
        label="End call"
        onClick={() => hangUp(conversationId)}
      />
    </div>
  );
}
