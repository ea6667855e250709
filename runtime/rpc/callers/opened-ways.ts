// Whom a phone or browser of the owner's lets speak in a chat outlasts it: a thief would still speak once it is removed.
import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { externalName, isExternalId } from '../../../common/chats/external-ids.ts';
import { humanId } from '../../../common/ids.ts';
import { chatTitleOf } from '../../org/chats/chat-title-of.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

const ns = 'opened-ways';

interface Way {
  conversationId: string;
  deviceId: string;
}

/** `id`: an outside agent, or a bridge whose writer may speak as the owner. */
export function noteOpenedWay({ services, scope }: RpcContext, id: string, conversationId: string): void {
  const deviceId = 'deviceId' in scope ? scope.deviceId : undefined;
  if (deviceId) services.kv.set(ns, id, { conversationId, deviceId } satisfies Way, services.clock.now());
}

/** For a device that was removed. */
export function tellOpenedWays({ services, extras }: RpcContext, device: { id: string; name: string }): void {
  const { kv, chats, notifications } = services;
  const ways = kv.list<Way>(ns).flatMap(({ key, value }) => {
    if (value?.deviceId !== device.id) return [];
    kv.delete(ns, key);
    const chat = `in "${chatTitleOf(services, value.conversationId, humanId)}"`;
    if (isExternalId(key)) return chats.isMember(value.conversationId, key) ? [`${externalName(key)} ${chat}`] : [];
    const { owner, externalChatId = '' } = extras.bridges.list().find(({ id }) => id === key) ?? {};
    const speaksAsOwner = owner !== undefined || isPrivateTelegramChat(externalChatId);
    return speaksAsOwner ? [`the Telegram account ${owner?.name ?? externalChatId}, as you, ${chat}`] : [];
  });
  if (ways.length === 0) return;
  notifications.notify({
    kind: 'important',
    title: `${device.name} is out, but others still speak through it`,
    body: `It let in ${ways.join(' and ')}. If that was not you, remove them in the details of the chat.`,
    route: '#/settings/devices',
  });
}
