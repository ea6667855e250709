import { RpcRegistry } from '../server/rpc/rpc-registry.ts';
import { registerOrgRpc } from './agents/register-org-rpc.ts';
import { registerChatExportRpc } from './chats/register-chat-export-rpc.ts';
import { registerChatsRpc } from './chats/register-chats-rpc.ts';
import { registerReceiptsRpc } from './chats/register-receipts-rpc.ts';
import { registerPagesRpc } from './custom/register-pages-rpc.ts';
import { registerThemeRpc } from './custom/register-theme-rpc.ts';
import { registerNotesRpc } from './memory/register-notes-rpc.ts';
import { registerPrivacyRpc } from './memory/register-privacy-rpc.ts';
import { registerReferencesRpc } from './memory/register-references-rpc.ts';
import { registerPeopleRpc } from './people/register-people-rpc.ts';
import { registerSchedulesRpc } from './schedules/register-schedules-rpc.ts';
import { registerSecurityRpc } from './security/register-security-rpc.ts';
import { registerMethodListRpc } from './system/register-method-list-rpc.ts';
import { registerOnboardingRpc } from './system/register-onboarding-rpc.ts';
import { registerSessionInfoRpc } from './system/register-session-info-rpc.ts';
import { registerSystemRpc } from './system/register-system-rpc.ts';
import { registerAddLineRpc } from './tasks/register-add-line-rpc.ts';
import { registerTasksRpc } from './tasks/register-tasks-rpc.ts';

/** Each adds one family of methods, in a fixed order. */
const rpcRegistrars: ((registry: RpcRegistry) => void)[] = [
  registerSystemRpc,
  registerOrgRpc,
  registerChatsRpc,
  registerTasksRpc,
  registerSchedulesRpc,
  registerThemeRpc,
  registerOnboardingRpc,
  registerAddLineRpc,
  registerReferencesRpc,
  registerPeopleRpc,
  registerPrivacyRpc,
  registerNotesRpc,
  registerChatExportRpc,
  registerPagesRpc,
  registerSecurityRpc,
  registerReceiptsRpc,
  registerMethodListRpc,
  registerSessionInfoRpc,
];

export function buildRpcRegistry(): RpcRegistry {
  const registry = new RpcRegistry();
  for (const register of rpcRegistrars) register(registry);
  return registry;
}
