import { effect } from '@preact/signals';
import { together } from '../../controls/listen.ts';
import { addNoticeProvider, noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { joinRequests, pairingState } from '../../data/devices.ts';
import { canCall } from '../../foundation/link/session.ts';
import { waitingToJoin } from '../../foundation/page-signals.ts';
import { goTo, route } from '../../foundation/routes/router.ts';

/** A device that wants to join waits until somebody answers, so the notice stands wherever the request itself does not. */
export function startJoinNotice(): () => void {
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
