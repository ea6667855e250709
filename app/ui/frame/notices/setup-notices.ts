import { effect, signal, untracked } from '@preact/signals';
import { accountsUsedUpUntil } from '../../../../common/models/accounts/team-readiness.ts';
import type { OpenWorkEntry, OtherModelOffer } from '../../../../common/records/activity.ts';
import { effectiveSecurity } from '../../../../common/security/effective-security.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { longestTimerMs } from '../../../../common/time/timers.ts';
import { together } from '../../controls/listen.ts';
import {
  addNoticeProvider,
  type NoticeAction,
  noticePriority,
  type StatusNotice,
} from '../../controls/notices/notices.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { followQuestions } from '../../conversation/chat-list/asking-chats.ts';
import { ownAgentList } from '../../data/company-pcs.ts';
import { watchComputerActivity } from '../../data/computer-activity.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { accountList, modelList, newKeyWanted } from '../../data/models.ts';
import { activeAgentList, agentOpenWork, allAgentsById } from '../../data/organisation.ts';
import { inFirstRun, settingsValue, updateSettings } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo, route } from '../../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { allowedPages } from '../../settings/settings-pages.ts';
import { isOffered } from '../views/areas.ts';
import { computerUseNotice } from './computer-use-notice.ts';
import { startJoinNotice } from './join-notice.ts';
import { startLostAddressNotice } from './lost-address-notice.ts';
import { modelTrouble } from './model-trouble.ts';
import { offerPush } from './push-offer.ts';
import { startRequestNotice } from './request-notice.ts';
import { watchOfferedSignIn } from './sign-in-notice.ts';
import { startSpeechDownloadNotice } from './speech-download-notice.ts';
import { watchRefusedSteps } from './start-address-question.ts';
import { strandedNotice } from './stranded-notice.ts';
import { heldTasksNotice, workStopNotice } from './work-stop-notice.ts';

/** When the model notice last had to look at the clock again. */
const lookedAt = signal(0);
const readingMs = 2 * secondMs;
const secureModeRead = signal(readLocal('ot.secureModeRead') !== undefined);

export function startSetupNotices(): () => void {
  followQuestions();
  return together(
    addNoticeProvider(workStopNotice),
    addNoticeProvider(heldTasksNotice),
    watchComputerActivity(),
    addNoticeProvider(computerUseNotice),
    addNoticeProvider(strandedNotice),
    startLostAddressNotice(),
    addNoticeProvider(modelNotice),
    addNoticeProvider(secureModeNotice),
    showSecureModeOnce(),
    startRequestNotice(),
    startJoinNotice(),
    watchOfferedSignIn(),
    watchRefusedSteps(),
    startSpeechDownloadNotice(() => toSettings('Open', 'models', { title: 'Open Settings › Models' })),
    effect(lookAgainWhenFree),
    effect(offerPushOnce),
  );
}

function modelNotice(): StatusNotice | undefined {
  const { view } = route.value;
  if ((view !== 'tasks' && view !== 'chat') || !isSetUp() || !canCall('accounts.list')) return undefined;
  const trouble = modelTrouble({
    held: agentOpenWork.value.find(isHeldUp)?.held,
    accounts: accountList.value,
    models: modelList.value,
    routing: settingsValue.value?.routing,
    // Without a tasks view to say it in, the chats do.
    onTasksView: view === 'tasks' || !isOffered('tasks'),
    team: !activeAgentList.value.some(({ ofCompany }) => ofCompany)
      ? 'your team'
      : ownAgentList.value.length > 0
        ? 'your own agents'
        : undefined,
    now: currentTime(),
  });
  if (!trouble) return undefined;
  const { text, detail, wayOut, offer } = trouble;
  const actions = offer
    ? useOtherModel(offer)
    : wayOut === 'Allow'
      ? allowPaidUse()
      : wayOut && toSettings(wayOut, 'models', { after: () => (newKeyWanted.value = wayOut === 'Enter a new key') });
  return { id: 'no-ai', tone: 'warn', priority: noticePriority.setup, text, detail, actions };
}

function isHeldUp({ agentId, held }: OpenWorkEntry): boolean {
  // A question about the lines of one chat stands there.
  if (!held || held.cause === 'crowded' || held.offer?.conversationId) return false;
  // The company's agents run on its plans, so no model of a member's would help. Its owner is told.
  return allAgentsById.value.get(agentId)?.ofCompany !== true;
}

function secureModeNotice(): StatusNotice | undefined {
  if (secureModeRead.value || !isSetUp() || !canCall('settings.update') || !onTasksPage()) return undefined;
  if (effectiveSecurity(settingsValue.value ?? undefined).mode !== 'secure') return undefined;
  return {
    id: 'secure-mode',
    tone: 'info',
    priority: noticePriority.secureMode,
    text: 'Secure mode: the app asks you before the team goes beyond what you opened.',
    actions: toSettings('Security settings', 'security'),
    onDismiss: noteSecureModeRead,
  };
}

/** Whoever goes on to another page has read it, and it follows them nowhere. After the first run it is there for a blink. */
function showSecureModeOnce(): () => void {
  let shownAt: number | undefined;
  return effect(() => {
    if (secureModeNotice()) shownAt ??= Date.now();
    if (onTasksPage()) return;
    if (shownAt !== undefined && Date.now() - shownAt >= readingMs) noteSecureModeRead();
    shownAt = undefined;
  });
}

function onTasksPage(): boolean {
  return route.value.view === 'tasks' && route.value.task === undefined;
}

function noteSecureModeRead(): void {
  secureModeRead.value = true;
  writeLocal('ot.secureModeRead', '1');
}

let pushOffered = false;

function offerPushOnce(): void {
  if (pushOffered || !isSetUp()) return;
  pushOffered = true;
  untracked(offerPush);
}

function isSetUp(): boolean {
  return liveDataShown.value && !inFirstRun.value;
}

function useOtherModel({ agentId, model }: OtherModelOffer): NoticeAction[] {
  const run = () => runOrNotify(() => rpc.call('models.letOther', { agentId }), 'Could not switch the model');
  return canCall('models.letOther') ? [{ label: `Use ${model}`, run }] : [];
}

function allowPaidUse(): NoticeAction[] {
  const run = () => runOrNotify(() => updateSettings({ routing: { allowPaidFallback: true } }), 'Could not save');
  return canCall('settings.update') ? [{ label: 'Allow', run }] : [];
}

function toSettings(label: string, section: string, more: { title?: string; after?(): void } = {}): NoticeAction[] {
  const isAllowed = allowedPages().some(({ id }) => id === section);
  const run = () => {
    goTo.settings(section);
    more.after?.();
  };
  return isAllowed ? [{ label, title: more.title, run }] : [];
}

function currentTime(): number {
  return Math.max(lookedAt.value, Date.now());
}

function lookAgainWhenFree(): (() => void) | undefined {
  const now = currentTime();
  const until = accountsUsedUpUntil(accountList.value, now);
  if (!until) return undefined;
  const wait = Math.min(until - now, longestTimerMs);
  const timer = setTimeout(() => (lookedAt.value = now + wait), wait);
  return () => clearTimeout(timer);
}
