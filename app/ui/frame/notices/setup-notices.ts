import { effect, signal, untracked } from '@preact/signals';
import { accountsUsedUpUntil } from '../../../../common/models/accounts/team-readiness.ts';
import type { OpenWorkEntry, OtherModelOffer } from '../../../../common/records/activity.ts';
import { effectiveSecurity } from '../../../../common/security/effective-security.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { longestTimerMs } from '../../../../common/time/timers.ts';
import { copyText } from '../../controls/copy-text.ts';
import { together } from '../../controls/listen.ts';
import {
  addNoticeProvider,
  type NoticeAction,
  noticePriority,
  type StatusNotice,
} from '../../controls/notices/notices.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { followQuestions } from '../../conversation/chat-list/asking-chats.ts';
import { ownAgentList } from '../../data/company-pcs.ts';
import {
  computerActivity,
  computerUseText,
  resumeComputerUse,
  stopComputerUse,
  watchComputerActivity,
} from '../../data/computer-activity.ts';
import { joinRequests, pairingState } from '../../data/devices.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { accountList, modelList, newKeyWanted } from '../../data/models.ts';
import { activeAgentList, agentOpenWork, allAgentsById } from '../../data/organisation.ts';
import { inFirstRun, settingsValue, updateSettings } from '../../data/settings.ts';
import { workStopped } from '../../data/work-state.ts';
import { hostedShell, phoneHostPort } from '../../foundation/hosts.ts';
import { onPhone } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { waitingToJoin } from '../../foundation/page-signals.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { goTo, route } from '../../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { dropStranded, strandedTexts } from '../../foundation/storage/stranded.ts';
import { openPane } from '../../pane/tabs/open-pane.ts';
import { allowedPages } from '../../settings/settings-pages.ts';
import { isOffered } from '../views/areas.ts';
import { startLostAddressNotice } from './lost-address-notice.ts';
import { modelTrouble } from './model-trouble.ts';
import { startRequestNotice } from './request-notice.ts';
import { watchOfferedSignIn } from './sign-in-notice.ts';
import { startSpeechDownloadNotice } from './speech-download-notice.ts';
import { watchRefusedSteps } from './start-address-question.ts';
import { heldTasksNotice, workStopNotice } from './work-stop-notice.ts';

/** When the model notice last had to look at the clock again. */
const lookedAt = signal(0);
const readingMs = 2 * secondMs;
const secureModeRead = signal(readLocal('ot.secureModeRead') !== undefined);
const pushAnsweredKey = 'ot.pushOffered';
const pushOfferMs = 20_000;
let pushOffered = false;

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
  // Nothing starts again by itself then.
  if (workStopped.value) return undefined;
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

function computerUseNotice(): StatusNotice | undefined {
  const state = computerActivity.value;
  const notice = { id: 'computer-use', priority: noticePriority.computer };
  if (state?.stopped) {
    const from = state.stoppedFrom ? ` from ${state.stoppedFrom}` : '';
    const actions = canCall('computer.resume') ? [{ label: 'Resume', run: resumeComputerUse }] : [];
    return { ...notice, tone: 'warn', text: pcText(`Agents' use of this PC was stopped${from}`), actions };
  }
  if (!state?.active || settingsValue.value?.notifications.computerUse === false) return undefined;
  const actions: NoticeAction[] = [
    ...(canCall('computer.preview') ? [{ label: 'Watch', run: () => openPane({ kind: 'screen' }) }] : []),
    ...(canCall('computer.stop') ? [{ label: 'Stop', run: stopComputerUse }] : []),
  ];
  return { ...notice, tone: 'info', text: computerUseText(state), actions };
}

/** A device that wants to join waits until somebody answers, so the notice stands wherever the request itself does not. */
function startJoinNotice(): () => void {
  return together(pairingState.hold(), effect(countWaiting), addNoticeProvider(joinNotice));
}

/** They wait among the tasks, too. */
function countWaiting(): void {
  waitingToJoin.value = canCall('remote.decide') ? joinRequests.value.length : 0;
}

function joinNotice(): StatusNotice | undefined {
  const [first] = joinRequests.value;
  const { view, section } = { section: undefined, ...route.value };
  const isShown = view === 'tasks' || (view === 'settings' && section === 'devices');
  if (!first || isShown || !canCall('remote.decide')) return undefined;
  return {
    id: 'join-request',
    tone: 'info',
    priority: noticePriority.request,
    floats: true,
    text: `${first.name} asks to join`,
    actions: [{ label: 'Review', primary: true, run: () => goTo.settings('devices') }],
  };
}

function offerPushOnce(): void {
  if (pushOffered || !isSetUp()) return;
  pushOffered = true;
  untracked(offerPush);
}

/** A phone that was just connected hears of nothing until its person allows it, and nobody looks for that in the settings. */
function offerPush(): void {
  const isOurs = onPhone() && !phoneHostPort && !hostedShell && canCall('pwa.pushSubscribe');
  const isAskable = isSecureContext && 'PushManager' in globalThis && globalThis.Notification?.permission === 'default';
  if (!isOurs || !isAskable || readLocal(pushAnsweredKey) !== undefined) return;
  const title = 'Shall this phone tell you when somebody needs you?';
  showToast({ title, action: { label: 'Turn on', run: turnOn }, onDismiss: noteAnswer }, pushOfferMs);
}

async function turnOn(): Promise<void> {
  noteAnswer();
  const { turnNotificationsOn } = await import('../../web-app/push-switch.ts');
  const { ok, message } = await turnNotificationsOn();
  showToast({ title: message, tone: ok ? undefined : 'error' });
}

function noteAnswer(): void {
  writeLocal(pushAnsweredKey, '1');
}

function strandedNotice(): StatusNotice | undefined {
  const texts = strandedTexts.value;
  if (texts.length === 0) return undefined;
  return {
    id: 'stranded',
    tone: 'warn',
    priority: noticePriority.request,
    text: `${countOf(texts.length, 'text was', 'texts were')} not sent: ${texts.length === 1 ? 'its chat' : 'their chats'} can no longer be found`,
    detail: texts.join('\n\n'),
    actions: [{ label: 'Copy', run: () => copyText(texts.join('\n\n')) }],
    onDismiss: dropStranded,
  };
}
