import { useState } from 'preact/hooks';
import { useList } from '../../../../controls/hooks/use-list.ts';
import { ListHeading, ListRow } from '../../../../controls/layout/list-row.tsx';
import { Spinner } from '../../../../controls/spinner.tsx';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { bridgeList } from '../../../../data/lists.ts';
import { mayCall } from '../../../../data/may-change.ts';
import { BridgeRow } from './bridge-row.tsx';
import { ConnectTelegramForm } from './connect-telegram-form.tsx';

export function TelegramSection({ chat }: { chat: Chat }) {
  const conversationId = chat.id;
  const { data, error, loading } = useList(bridgeList);
  const [connecting, setConnecting] = useState(false);
  const bridges = data.filter((bridge) => bridge.conversationId === conversationId && bridge.status !== 'stopped');
  return (
    <section aria-label="Telegram">
      <ListHeading>Telegram</ListHeading>
      {loading && <Spinner size={16} />}
      {error && <small role="status">{error}</small>}
      <ul>
        {bridges.map((bridge) => (
          <BridgeRow key={bridge.id} bridge={bridge} />
        ))}
      </ul>
      {connecting && <ConnectTelegramForm conversationId={conversationId} onClose={() => setConnecting(false)} />}
      {!connecting && mayCall(chat, 'bridges.connectTelegram') && (
        <ListRow icon="plugs" label="Connect Telegram" onClick={() => setConnecting(true)} />
      )}
    </section>
  );
}
