import { confirmDialog } from '../../controls/layers/ask.ts';
import { ownManager } from '../../data/own-manager.ts';
import { inFirstRun, takeSettings } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo } from '../../foundation/routes/router.ts';

export function canRestartSetup(): boolean {
  return canCall('onboarding.reset') && !inFirstRun.value && ownManager.value !== undefined;
}

export async function restartSetup(): Promise<void> {
  const sure = await confirmDialog({
    title: 'Start setup again?',
    body: 'The setup cards open on the Tasks page again. Your agents and chats stay.',
    confirmLabel: 'Start setup',
  });
  if (!sure) return;
  await rpc.call('onboarding.reset');
  takeSettings(await rpc.call('settings.get'));
  goTo.tasks();
}
