import { findDirectChat } from '../../../../common/chats/find-direct-chat.ts';
import { newId } from '../../../../common/ids.ts';
import type { SecurityMode, SecuritySettings } from '../../../../common/security/security-settings.ts';
import { switchMode } from '../../../../common/security/switch-mode.ts';
import { securitySettings } from '../../../../common/settings/section-readers.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { ownManager } from '../../data/company-pcs.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { saveSettings } from '../save-settings.ts';

const automaticMessages: Record<SecurityMode, string> = {
  trust:
    'Automatic message from the app, not typed by me: I switched this company to Trust AI mode. The security part of your instructions now says what that means for the team.',
  secure:
    'Automatic message from the app, not typed by me: I switched this company to Secure mode. The security part of your instructions now says what is open and what the app asks me first.',
};

/** Kept until the change has gone through, so that a second attempt makes no second message. */
const clientIds = { trust: newId('req'), secure: newId('req') };

export function currentSecurity(): SecuritySettings {
  return securitySettings(settingsValue.value ?? undefined);
}

/** Only the keys that change: with the whole section, two devices would undo each other. */
export function changeSecurity(security: Partial<SecuritySettings>): Promise<void> {
  return saveSettings({ security }, 'Could not change the security setting');
}

export async function changeMode(mode: SecurityMode): Promise<void> {
  if (currentSecurity().mode === mode) return;
  await tellManager(mode);
  await updateSettings({ security: switchMode(currentSecurity(), mode) });
  clientIds[mode] = newId('req');
}

async function tellManager(mode: SecurityMode): Promise<void> {
  const manager = ownManager.value;
  if (!manager || !canCall('messages.send')) return;
  const chat = findDirectChat(chatList.value, manager.id) ?? (await rpc.call('chats.direct', { memberId: manager.id }));
  const line = { body: automaticMessages[mode], mentions: [manager.id], clientId: clientIds[mode] };
  await rpc.call('messages.send', { conversationId: chat.id, ...line });
}
