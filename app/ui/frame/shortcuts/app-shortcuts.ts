import { listen, together } from '../../controls/listen.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatPanel, paletteOpen } from '../../foundation/page-signals.ts';
import { isPcWindow, osName } from '../../foundation/platform.ts';
import { goTo, route } from '../../foundation/routes/router.ts';
import { backToWorkspace, rememberWorkspace } from '../../foundation/routes/workspace-route.ts';
import { hasCommandKey, registerShortcut } from '../../foundation/shortcuts.ts';
import { setTextSize, sizeKeyStep, textSize } from '../../foundation/text-size.ts';
import { toggleSidebar } from '../desktop/frame-layout.ts';
import { canStartChats, startNewChat } from '../overlays/overlays.ts';
import { isOffered } from '../views/areas.ts';

const sizeToastMs = 1500;

export function startAppShortcuts(): () => void {
  return together(
    registerShortcut('mod+k', () => (paletteOpen.value = !paletteOpen.value), { label: 'Search and commands' }),
    registerShortcut('mod+,', toggleSettings, { label: 'Open or close Settings', shown: () => isOffered('settings') }),
    registerShortcut('mod+b', () => compactLayout.value || toggleSidebar(), {
      label: 'Show or hide sidebar',
      shown: () => !compactLayout.value,
    }),
    registerShortcut('mod+n', startNewChat, { label: 'New chat', shown: () => isPcWindow && canStartChats() }),
    // A browser searches the page by itself.
    isPcWindow &&
      registerShortcut('mod+f', searchChat, { label: 'Search this chat', shown: () => currentChatId.value !== null }),
    isPcWindow && listen(window, 'keydown', onTextSizeKey),
    rememberWorkspace(),
  );
}

export function showsShortcuts(): boolean {
  return isPcWindow || !compactLayout.value;
}

function searchChat(): void {
  if (currentChatId.value !== null) chatPanel.value = 'search';
}

function toggleSettings(): void {
  if (route.value.view === 'settings') backToWorkspace();
  else if (isOffered('settings')) goTo.settings();
}

/** A browser has these keys for its own zoom; the desktop window has none. */
function onTextSizeKey(event: KeyboardEvent): void {
  const step = sizeKeyStep(event.key, hasCommandKey(event), event.altKey);
  if (step === undefined) return;
  event.preventDefault();
  const px = setTextSize(textSize, step === 0 ? textSize.base : textSize.px.value + step);
  const body = px === textSize.base ? undefined : `${osName === 'mac' ? '⌘' : 'Ctrl'}+0 resets`;
  showToast({ title: `Text size ${px} px`, body, tag: 'text-size' }, sizeToastMs);
}
