import { computed, effect } from '@preact/signals';
import { anyLayerOpen, closeOpenLayers, topDialog } from '../../controls/layers/layers.ts';
import { together } from '../../controls/listen.ts';
import { chatAreaOpen, showChatArea } from '../chat-area.ts';
import { compactLayout } from '../layout.ts';
import { chatPanel, closeCover, workspaceSheetOpen } from '../page-signals.ts';
import { backStep, type OpenLayers } from './back-step.ts';
import { onPersonsStep, setLayerEntry } from './page-history.ts';
import { activeChatId, navigate, route } from './router.ts';

declare global {
  /** What the phone's host calls for its back button. */
  var tamselBack: (() => boolean) | undefined;
}

const closers: Record<keyof OpenLayers, () => void> = {
  overlay: () => (anyLayerOpen() ? closeOpenLayers() : topDialog.value?.close()),
  cover: () => closeCover.value?.(),
  sheet: () => (workspaceSheetOpen.value = false),
  panel: () => (chatPanel.value = null),
  area: () => showChatArea(activeChatId.value, false),
};

/** One step back; false when there is none. */
export function goBack(): boolean {
  const step = backStep(route.value, { overlay: anyLayerOpen() || topDialog.value !== undefined, ...screenLayers() });
  if (!step) return false;
  if ('close' in step) closers[step.close]();
  else navigate(step.go);
  return true;
}

/** On a phone, people close a menu or a dialog by the back button as well. Another value for each that is on top. */
function topOverlay() {
  if (!compactLayout.value) return undefined;
  return anyLayerOpen() || topDialog.value;
}

const screenLayerNames = ['cover', 'sheet', 'panel', 'area'] as const;

/** A layer that covers the screen gets a history entry, so that the browser's back button closes it. */
export function wireBackLayers(): () => void {
  globalThis.tamselBack = goBack;
  const topLayer = computed(() => topOverlay() ?? screenLayerNames.find((name) => screenLayers()[name]));
  return together(
    // A layer may stay open from one screen to the next.
    effect(() => route.value && setLayerEntry(topLayer.value !== undefined)),
    onPersonsStep(() => {
      const top = topLayer.value;
      if (top) closers[typeof top === 'string' ? top : 'overlay']();
    }),
    () => (globalThis.tamselBack = undefined),
  );
}

function screenLayers(): OpenLayers {
  const inChat = activeChatId.value !== null;
  return {
    cover: closeCover.value !== undefined,
    sheet: workspaceSheetOpen.value,
    panel: inChat && compactLayout.value && chatPanel.value !== null,
    area: chatAreaOpen.value,
  };
}
