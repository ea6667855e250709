import { signal } from '@preact/signals';
import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { hostedShell, phoneHostPort } from '../../foundation/hosts.ts';
import { onPhone } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';

const answered = signal(readLocal('ot.pushOffered') !== undefined);

/** A phone that was just connected hears of nothing until its person allows it, and nobody looks for that in the settings. */
export function pushOffer(): StatusNotice | undefined {
  if (answered.value || !onPhone() || phoneHostPort || hostedShell || !canCall('pwa.pushSubscribe')) return undefined;
  const isAskable = isSecureContext && 'PushManager' in globalThis && globalThis.Notification?.permission === 'default';
  if (!isAskable) return undefined;
  return {
    id: 'push-offer',
    tone: 'info',
    priority: noticePriority.setup,
    floats: true,
    text: 'Shall this phone tell you when somebody needs you?',
    actions: [{ label: 'Turn on', primary: true, run: turnOn }],
    onDismiss: close,
  };
}

async function turnOn(): Promise<void> {
  const { turnNotificationsOn } = await import('../../web-app/push-switch.ts');
  const { ok, message } = await turnNotificationsOn();
  showToast({ title: message, tone: ok ? undefined : 'error' });
  close();
}

function close(): void {
  answered.value = true;
  writeLocal('ot.pushOffered', '1');
}
