import type { ReadOf, SentOf } from '../fields/fields.ts';
import type { accountMethods } from './accounts.ts';
import type { agentFolderMethods } from './agent-folder.ts';
import type { orgMethods } from './agents.ts';
import type { appMethods } from './apps.ts';
import type { blockMethods } from './blocks.ts';
import type { bridgeMethods } from './bridges.ts';
import type { browserMethods } from './browser.ts';
import type { calendarMethods } from './calendar.ts';
import type { callMethods } from './calls.ts';
import type { chatNotesMethods } from './chat-notes.ts';
import type { chatMethods } from './chats.ts';
import type { companyMethods } from './companies.ts';
import type { computerMethods } from './computer.ts';
import type { deviceMethods } from './devices.ts';
import type { externalMethods } from './external.ts';
import type { feedbackMethods } from './feedback.ts';
import type { fileMethods } from './files.ts';
import type { githubMethods } from './github.ts';
import type { knowledgeMethods } from './knowledge.ts';
import type { mediaMethods } from './media.ts';
import type { messageMethods } from './messages.ts';
import type { modelMethods } from './models.ts';
import type { onboardingMethods } from './onboarding.ts';
import type { pageMethods } from './pages.ts';
import type { paneMethods } from './pane.ts';
import type { peopleMethods } from './people.ts';
import type { phoneMethods } from './phone.ts';
import type { phoneUseMethods } from './phone-use.ts';
import type { pointerMethods } from './pointers.ts';
import type { portabilityMethods } from './portability.ts';
import type { remoteMethods } from './remote.ts';
import type { repairMethods } from './repair.ts';
import type { scheduleMethods } from './schedules.ts';
import type { secretMethods } from './secrets.ts';
import type { securityMethods } from './security.ts';
import type { sessionMethods } from './session.ts';
import type { settingsMethods } from './settings.ts';
import type { sideMethods } from './side.ts';
import type { skillMethods } from './skills.ts';
import type { splitMethods } from './splits.ts';
import type { systemMethods } from './system.ts';
import type { tabMethods } from './tabs.ts';
import type { taskMethods } from './tasks.ts';
import type { textMethods } from './texts.ts';
import type { todoMethods } from './todos.ts';
import type { voiceMethods } from './voice.ts';
import type { webAppMethods } from './web-app.ts';
import type { workMethods } from './work.ts';

/** Every family of remote methods. Each has a registrar in `runtime/rpc/registrars.ts`, or the types don't check. */
// biome-ignore format: one family a line
type Methods =
  & typeof modelMethods
  & typeof securityMethods
  & typeof systemMethods
  & typeof settingsMethods
  & typeof workMethods
  & typeof deviceMethods
  & typeof remoteMethods
  & typeof computerMethods
  & typeof phoneMethods
  & typeof phoneUseMethods
  & typeof browserMethods
  & typeof sideMethods
  & typeof pointerMethods
  & typeof webAppMethods
  & typeof tabMethods
  & typeof paneMethods
  & typeof orgMethods
  & typeof chatMethods
  & typeof messageMethods
  & typeof externalMethods
  & typeof fileMethods
  & typeof mediaMethods
  & typeof blockMethods
  & typeof taskMethods
  & typeof todoMethods
  & typeof scheduleMethods
  & typeof accountMethods
  & typeof onboardingMethods
  & typeof peopleMethods
  & typeof chatNotesMethods
  & typeof sessionMethods
  & typeof agentFolderMethods
  & typeof textMethods
  & typeof secretMethods
  & typeof knowledgeMethods
  & typeof skillMethods
  & typeof voiceMethods
  & typeof githubMethods
  & typeof pageMethods
  & typeof companyMethods
  & typeof splitMethods
  & typeof appMethods
  & typeof bridgeMethods
  & typeof calendarMethods
  & typeof callMethods
  & typeof portabilityMethods
  & typeof repairMethods
  & typeof feedbackMethods;

export type Method = keyof Methods;

/** Those declared by `method`. */
export type ChangingMethod = {
  [Name in Method]: Required<Methods[Name]>['mayComeAgain'] extends true ? never : Name;
}[Method];

/** What a caller sends. */
export type Sent<Name extends Method> = SentOf<Methods[Name]['fields']>;

/** What the handler reads. */
export type ParamsOf<Name extends Method> = ReadOf<Methods[Name]['fields']>;

export type Result<Name extends Method> = Required<Methods[Name]>['result'];

/** The parameters of a call, which may be left out where every field may. */
export type CallArguments<Name extends Method> =
  Record<never, never> extends Sent<Name> ? [params?: Sent<Name>] : [params: Sent<Name>];
