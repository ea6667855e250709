import { effect } from '@preact/signals';
import type { DesktopApi } from '../../../common/desktop/desktop-api.ts';
import { updateState } from '../data/load/store-state.ts';
import { fetchCode } from '../foundation/link/fetch-code.ts';
import { tellDesktopOfVoice } from '../voice/host/tell-desktop.ts';
import { isReadyForRestart } from './ready-for-restart.ts';

/** What only the desktop app's window tells the app around it, and hears from there. */
export function startPcWindow(api: DesktopApi): void {
  const { updates, onUpdate } = api;
  fetchCode(
    () => import('../bubble/desktop-bubble.tsx'),
    ({ startDesktopBubble }) => startDesktopBubble(api),
  );
  tellDesktopOfVoice(api);
  if (!updates) return;
  let heard = false;
  onUpdate?.((state) => {
    heard = true;
    updateState.value = state;
  });
  updates.state?.().then(
    (state) => heard || (updateState.value = state),
    // The next change tells it.
    () => undefined,
  );
  effect(() => updates.setReady?.(isReadyForRestart.value));
}
