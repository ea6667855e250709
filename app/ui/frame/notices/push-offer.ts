import { showToast } from '../../controls/notices/toasts.ts';
import { hostedShell, phoneHostPort } from '../../foundation/hosts.ts';
import { onPhone } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';

const answeredKey = 'ot.pushOffered';
const shownMs = 20_000;

/** A phone that was just connected hears of nothing until its person allows it, and nobody looks for that in the settings. */
export function offerPush(): void {
  const isOurs = onPhone() && !phoneHostPort && !hostedShell && canCall('pwa.pushSubscribe');
  const isAskable = isSecureContext && 'PushManager' in globalThis && globalThis.Notification?.permission === 'default';
  if (!isOurs || !isAskable || readLocal(answeredKey) !== undefined) return;
  const title = 'Shall this phone tell you when somebody needs you?';
  showToast({ title, action: { label: 'Turn on', run: turnOn }, onDismiss: noteAnswer }, shownMs);
}

async function turnOn(): Promise<void> {
  noteAnswer();
  const { turnNotificationsOn } = await import('../../web-app/push-switch.ts');
  const { ok, message } = await turnNotificationsOn();
  showToast({ title: message, tone: ok ? undefined : 'error' });
}

function noteAnswer(): void {
  writeLocal(answeredKey, '1');
}
