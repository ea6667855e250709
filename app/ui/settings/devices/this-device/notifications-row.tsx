import type { Settings } from '../../../../../common/settings/settings.ts';
import { isStandalone } from '../../../boot/install-prompt.ts';
import { Button } from '../../../controls/button.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { settingsValue } from '../../../data/settings.ts';
import { hostedShell, phoneHostPort } from '../../../foundation/hosts.ts';
import { needsHttps } from '../../../foundation/link/needs-https.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { turnNotificationsOff, turnNotificationsOn } from '../../../web-app/push-switch.ts';

const label = 'Notifications';

export function NotificationsRow() {
  if (phoneHostPort) {
    const hint = 'The Tamsel app shows new messages itself · turn them off in Android’s settings for Tamsel';
    return <SettingsRow label={label} hint={hint} />;
  }
  if (hostedShell)
    return <SettingsRow label={label} hint="Manage notification permission in iPhone Settings for Tamsel" />;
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
    <SettingsRow label={label} hint={error ?? (status ? hintOf(status) : <span class="loading">Checking…</span>)}>
      {status === 'on' && (
        <Switch label={label} checked disabled={busy} onChange={() => change(turnNotificationsOff)} />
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
      return undefined;
  }
}

function repliesReach(settings: Settings | null): boolean {
  return settings?.notifications.enabled === true && settings.notifications.pushFor.includes('reply');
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
