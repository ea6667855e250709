import { useState } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import type { Chat } from '../../data/chats/chat-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { callInChat } from '../state/call-store.ts';
import { CallCard } from './call-card.tsx';
import { endCallVoice } from './enter-call.ts';

export function EndVoiceButton({ chat }: { chat: Chat }) {
  const [button, setButton] = useState<HTMLElement | null>(null);
  const end = () => endCallVoice(chat.id);
  // The call's whole view takes over as soon as there is something to show in it.
  const column = !callInChat(chat.id) && button?.closest('.frame-header')?.parentElement?.querySelector('.chat-column');
  return (
    <span ref={setButton}>
      <IconButton
        class="frame-header-button toned tone-error"
        icon="phone-disconnect"
        iconSize={compactLayout.value ? 20 : 18}
        label="End voice"
        onClick={end}
      />
      {column && <CallCard chat={chat} column={column} onHangUp={end} />}
    </span>
  );
}
