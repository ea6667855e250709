import { humanId } from '../../../common/ids.ts';
import type { Bridge } from '../../../common/records/bridge.ts';
import type { Services } from '../../services.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import type { TelegramBridge } from '../telegram/telegram-bridge.ts';
import type { Connection, ConnectionWatch } from './connection-watch.ts';
import { personTodo } from './connection-watch.ts';

export function watchBridges(services: Services, telegram: TelegramBridge): ConnectionWatch {
  const nameOf = ({ conversationId }: Bridge) => `Telegram for ${chatTitleOf(services, conversationId, humanId)}`;
  return {
    follow: (changed) => services.bus.on('bridge.upserted', changed),
    tryAgain: (id) => telegram.tryAgain(id),
    list: () =>
      telegram.stored().map((bridge) => ({
        kind: bridge.kind,
        id: bridge.id,
        name: nameOf(bridge),
        state: stateOf(bridge, telegram.states.needsPerson(bridge.id)),
        work: () =>
          personTodo({
            title: `Connect ${nameOf(bridge)} again`,
            why: bridge.error,
            remedy: 'Until then the chat and Telegram do not reach each other. It stands in the details of the chat.',
          }),
      })),
  };
}

function stateOf({ status }: Bridge, needsPerson: boolean): Connection['state'] {
  if (status === 'connected') return 'works';
  if (status !== 'error') return undefined;
  return needsPerson ? 'stopped' : 'away';
}
