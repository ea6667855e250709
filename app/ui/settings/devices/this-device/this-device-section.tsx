import { phoneOverHttp } from '../../../../../common/devices/phone-over-http.ts';
import { isChosen } from '../../../../../common/notice-kinds.ts';
import type { Settings } from '../../../../../common/settings/settings.ts';
import { installOffered, isStandalone, promptInstall } from '../../../boot/install-prompt.ts';
import { Button } from '../../../controls/button.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { settingsValue } from '../../../data/settings.ts';
import { forgetPhone, hostedShell, phoneHostPort } from '../../../foundation/hosts.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { needsHttps } from '../../../foundation/link/needs-https.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { secretsAllowed } from '../../../foundation/platform.ts';
import { turnNotificationsOff, turnNotificationsOn } from '../../../web-app/push-switch.ts';
import { HttpsSteps } from '../pairing/https-steps.tsx';

const inPhoneApp = phoneHostPort !== undefined || hostedShell !== undefined;
/** Said by a phone app that lets agents read files on the phone. */
const sharesFiles = navigator.userAgent.includes('TamselSharedFiles/1');

const notifications = 'Notifications';

/** What belongs to the phone or browser that shows this page. */
export function ThisDeviceSection() {
  return (
    <SettingsGroup id="settings-this-device" title={compactLayout.value || inPhoneApp ? 'This phone' : 'This browser'}>
      {!inPhoneApp && !isStandalone() && <InstallRow />}
      <NotificationsRow />
      {!inPhoneApp && !secretsAllowed && (
        <SettingsRow
          label="Connection"
          hint="Not encrypted (plain http): others in this network could read along. So files and secrets on the PC stay closed here."
          below={<HttpsWay />}
        />
      )}
      {hostedShell && (
        <SettingsRow
          label="Phone use"
          hint="On an iPhone, agents can’t use your other apps – iOS lets no app do that. Chats, tasks, notifications and the microphone work here."
        />
      )}
      {sharesFiles && (
        <SettingsRow label="Shared files" hint="Allow or stop file access and see recent requests on this phone">
          <Button onClick={() => location.assign('tamsel-app:shared-files')}>Manage</Button>
        </SettingsRow>
      )}
      {inPhoneApp && (
        <SettingsRow
          label="Forget this phone"
          hint="Signs this phone out of this company · joining again needs a code and Accept on a device of the company"
        >
          <Button danger onClick={forgetPhone}>
            Forget
          </Button>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}

function HttpsWay() {
  const { kind, secureUrl } = session.value ?? {};
  if (secureUrl) return <a href={secureUrl}>Open {secureUrl}</a>;
  return kind === 'person' ? <small>{phoneOverHttp}</small> : <HttpsSteps port={location.port} />;
}

function InstallRow() {
  const [busy, run] = useBusyAction();
  if (!installOffered.value)
    return <SettingsRow label="Install app" hint="Use “Add to Home Screen” in the browser menu" />;
  return (
    <SettingsRow label="Install app">
      <Button busy={busy} onClick={() => run(promptInstall, 'Could not install')}>
        Install
      </Button>
    </SettingsRow>
  );
}

function NotificationsRow() {
  if (phoneHostPort) {
    const hint = 'The Tamsel app shows new messages itself · turn them off in Android’s settings for Tamsel';
    return <SettingsRow label={notifications} hint={hint} />;
  }
  if (hostedShell)
    return <SettingsRow label={notifications} hint="Manage notification permission in iPhone Settings for Tamsel" />;
  return canCall('pwa.pushSubscribe') ? <PushRow /> : null;
}

function PushRow() {
  const { data, error, reload } = useLoad(readPushStatus, []);
  const [busy, run] = useBusyAction();
  const status = error ? 'off' : data;

  const change = (turn: typeof turnNotificationsOn) =>
    run(async () => {
      const { ok, message } = await turn();
      showToast({ title: message, tone: ok ? undefined : 'error' });
      await reload();
    });

  return (
    <SettingsRow
      label={notifications}
      hint={error ?? (status ? hintOf(status) : <span class="loading">Checking…</span>)}
    >
      {status === 'on' && (
        <Switch label={notifications} checked disabled={busy} onChange={() => change(turnNotificationsOff)} />
      )}
      {(status === 'off' || status === 'blocked') && (
        <Button variant="primary" busy={busy} onClick={() => change(turnNotificationsOn)}>
          Turn on
        </Button>
      )}
    </SettingsRow>
  );
}

function hintOf(status: PushStatus): string | undefined {
  switch (status) {
    case 'on':
      if (session.value?.kind === 'person') return 'New messages in your chats reach this phone';
      if (!canCall('messages.send')) return 'To-dos and blockers reach this phone';
      return repliesReach(settingsValue.value)
        ? 'To-dos, blockers and replies reach this phone'
        : 'To-dos, blockers and questions reach this phone · replies too, once they are on in Settings › General';
    case 'blocked':
      // The browser asks no second time, so "Turn on" alone cannot help.
      return 'Blocked for this site in the browser settings · press the symbol before the address, allow notifications there, then turn them on here';
    case 'unsupported':
      return /iPhone|iPad/.test(navigator.userAgent) && !isStandalone()
        ? 'On iPhone: Share › Add to Home Screen, open Tamsel there and connect again; notifications work in the Home Screen app'
        : 'This browser cannot show notifications';
    case 'insecure':
      // The way there stands in the next row.
      return session.value?.kind === 'person' ? needsHttps() : 'They need an HTTPS address: see “Connection”';
    default:
      status satisfies 'off';
      return undefined;
  }
}

function repliesReach(settings: Settings | null): boolean {
  return settings !== null && isChosen(settings.notifications, 'reply');
}

type PushStatus = 'on' | 'off' | 'blocked' | 'unsupported' | 'insecure';

/** Whether notices reach this browser. */
async function readPushStatus(): Promise<PushStatus> {
  if (!isSecureContext) return 'insecure';
  if (!('serviceWorker' in navigator && 'PushManager' in globalThis && 'Notification' in globalThis))
    return 'unsupported';
  if (Notification.permission === 'denied') return 'blocked';
  const registration = await navigator.serviceWorker.getRegistration();
  const subscription = await registration?.pushManager.getSubscription();
  if (!subscription) return 'off';
  // The browser keeps a subscription that the PC may have dropped.
  const { subscribed } = await rpc.call('pwa.pushConfig', { endpoint: subscription.endpoint });
  return subscribed ? 'on' : 'off';
}
