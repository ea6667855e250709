import { RpcRegistry } from '../server/rpc/rpc-registry.ts';
import { registerOrgRpc } from './agents/register-org-rpc.ts';
import { registerChatExportRpc } from './chats/register-chat-export-rpc.ts';
import { registerChatsRpc } from './chats/register-chats-rpc.ts';
import { registerReceiptsRpc } from './chats/register-receipts-rpc.ts';
import { registerPagesRpc } from './custom/register-pages-rpc.ts';
import { addThemeMethod } from './custom/theme-method.ts';
import { registerNotesRpc } from './memory/register-notes-rpc.ts';
import { registerPrivacyRpc } from './memory/register-privacy-rpc.ts';
import { registerReferencesRpc } from './memory/register-references-rpc.ts';
import { addOnboardingMethods } from './onboarding/onboarding-methods.ts';
import { registerPeopleRpc } from './people/register-people-rpc.ts';
import { registerSchedulesRpc } from './schedules/register-schedules-rpc.ts';
import { registerMethodListRpc } from './system/method-list.ts';
import { registerSessionInfoRpc } from './system/session-info.ts';
import { registerSystemRpc } from './system/system-rpc.ts';
import { registerAddLineRpc } from './tasks/add-line.ts';
import { registerTasksRpc } from './tasks/register-tasks-rpc.ts';

/** Each adds one family of methods. The order is fixed; a family that is not built yet has no entry. */
const rpcRegistrars: ((registry: RpcRegistry) => void)[] = [
  // System, settings and events
  registerSystemRpc,
  // Spaces, agents and runs
  registerOrgRpc,
  // Chats, messages and blocks
  registerChatsRpc,
  // Tasks, to-dos and schedules
  registerTasksRpc,
  registerSchedulesRpc,
  // Knowledge, skills and modes
  // Files, accounts, secrets, devices, media and bridges
  addThemeMethod,
  addOnboardingMethods,
  // Typed lines that become tasks
  registerAddLineRpc,
  // References
  registerReferencesRpc,
  // People
  registerPeopleRpc,
  // Provider history and notes
  registerPrivacyRpc,
  registerNotesRpc,
  // Direct chats and chat export
  registerChatExportRpc,
  // Custom pages
  registerPagesRpc,
  // Receipts
  registerReceiptsRpc,
  // GitHub
  // The surface itself
  registerMethodListRpc,
  registerSessionInfoRpc,
];

export function buildRpcRegistry(): RpcRegistry {
  const registry = new RpcRegistry();
  for (const register of rpcRegistrars) register(registry);
  return registry;
}
