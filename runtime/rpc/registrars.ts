import type { Method } from '../../common/methods/methods.ts';
import { RpcRegistry } from '../server/rpc/rpc-registry.ts';
import { registerAccountsRpc, registerGithubRpc } from './accounts/register-accounts-rpc.ts';
import { registerOrgRpc } from './agents/register-org-rpc.ts';
import { registerAppsRpc } from './apps/register-apps-rpc.ts';
import { registerPortabilityRpc } from './backup/register-portability-rpc.ts';
import { registerRepairRpc } from './backup/register-repair-rpc.ts';
import { registerBlocksRpc } from './blocks/register-blocks-rpc.ts';
import { registerBridgesRpc } from './bridges/register-bridges-rpc.ts';
import { registerBrowserRpc } from './browser/register-browser-rpc.ts';
import { registerPointersRpc } from './browser/register-pointers-rpc.ts';
import { registerSideRpc } from './browser/register-side-rpc.ts';
import { registerCalendarRpc } from './calendar/register-calendar-rpc.ts';
import { registerCallsRpc } from './calls/register-calls-rpc.ts';
import { registerMessagesRpc } from './chats/messages/register-messages-rpc.ts';
import { registerChatsRpc } from './chats/register-chats-rpc.ts';
import { registerCompaniesRpc } from './companies/register-companies-rpc.ts';
import { registerPagesRpc } from './custom/register-pages-rpc.ts';
import {
  registerComputerRpc,
  registerDevicesRpc,
  registerRemoteRpc,
  registerWebAppRpc,
} from './devices/register-devices-rpc.ts';
import { registerExternalRpc } from './external/register-external-rpc.ts';
import { registerFeedbackRpc } from './feedback/register-feedback-rpc.ts';
import { registerFilesRpc } from './files/register-files-rpc.ts';
import { registerMediaRpc } from './media/register-media-rpc.ts';
import { registerKnowledgeRpc } from './memory/register-memory-rpc.ts';
import { registerModelsRpc } from './models/register-models-rpc.ts';
import { registerPaneRpc, registerTabsRpc } from './pane/register-pane-rpc.ts';
import { registerPeopleRpc } from './people/register-people-rpc.ts';
import { registerPhoneRpc, registerPhoneUseRpc } from './phone-use/register-phone-use-rpc.ts';
import { registerAgentCoreRpc, registerTextsRpc } from './prompts/register-prompts-rpc.ts';
import { registerSchedulesRpc } from './schedules/register-schedules-rpc.ts';
import { registerSecretsRpc } from './secrets/register-secrets-rpc.ts';
import { registerSecurityRpc } from './security/register-security-rpc.ts';
import { registerSplitsRpc } from './splits/register-splits-rpc.ts';
import { registerSessionInfoRpc } from './system/register-session-info-rpc.ts';
import { registerOnboardingRpc, registerSettingsRpc, registerSystemRpc } from './system/register-system-rpc.ts';
import { registerTasksRpc, registerTodosRpc } from './tasks/register-tasks-rpc.ts';
import { registerVoiceRpc } from './voice/register-voice-rpc.ts';
import { registerWorkRpc } from './work/register-work-rpc.ts';

/** Each adds one family of methods. */
const rpcRegistrars = [
  registerSystemRpc,
  registerSettingsRpc,
  registerOrgRpc,
  registerChatsRpc,
  registerMessagesRpc,
  registerExternalRpc,
  registerBlocksRpc,
  registerFilesRpc,
  registerTasksRpc,
  registerTodosRpc,
  registerSchedulesRpc,
  registerWorkRpc,
  registerDevicesRpc,
  registerRemoteRpc,
  registerWebAppRpc,
  registerComputerRpc,
  registerPhoneRpc,
  registerPhoneUseRpc,
  registerBrowserRpc,
  registerSideRpc,
  registerPointersRpc,
  registerPaneRpc,
  registerCallsRpc,
  registerTabsRpc,
  registerSecretsRpc,
  registerAccountsRpc,
  registerOnboardingRpc,
  registerMediaRpc,
  registerPeopleRpc,
  registerKnowledgeRpc,
  registerGithubRpc,
  registerPagesRpc,
  registerCompaniesRpc,
  registerModelsRpc,
  registerSecurityRpc,
  registerAgentCoreRpc,
  registerTextsRpc,
  registerVoiceRpc,
  registerSplitsRpc,
  registerAppsRpc,
  registerBridgesRpc,
  registerCalendarRpc,
  registerPortabilityRpc,
  registerRepairRpc,
  registerFeedbackRpc,
  registerSessionInfoRpc,
];

type Registered = NonNullable<(typeof rpcRegistrars)[number]['names']>;

// A declared method that no registrar above serves is named by a type error here.
({}) satisfies Record<Exclude<Method, Registered>, 'needs a registrar'>;

export function buildRpcRegistry(): RpcRegistry {
  const registry = new RpcRegistry();
  for (const register of rpcRegistrars) register(registry);
  return registry;
}
