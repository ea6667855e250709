import { findDirectChat } from '../../../../common/chats/find-direct-chat.ts';
import { newId } from '../../../../common/ids.ts';
import { shownPcName } from '../../../../common/records/system-info.ts';
import type { SecurityMode, SecuritySettings } from '../../../../common/security/security-settings.ts';
import { switchMode } from '../../../../common/security/switch-mode.ts';
import { securitySettings } from '../../../../common/settings/section-readers.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { ownManager } from '../../data/company-pcs.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { saveSettings } from '../save-settings.ts';

const modeTexts: Record<SecurityMode, [name: string, now: string]> = {
  trust: ['Trust AI mode', 'what that means for the team'],
  secure: ['Secure mode', 'what is open and what the app asks me first'],
};

/** The manager may run on another PC, and each keeps its own mode. */
function automaticMessage(mode: SecurityMode): string {
  const [name, now] = modeTexts[mode];
  const pc = shownPcName(systemInfo.value);
  return `Automatic message from the app, not typed by me: I switched ${pc ? `the PC “${pc}”` : 'my PC'} to ${name}. For agents who work there, the security part of their instructions now says ${now}.`;
}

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
  const line = { body: automaticMessage(mode), mentions: [manager.id], clientId: clientIds[mode] };
  await rpc.call('messages.send', { conversationId: chat.id, ...line });
}
