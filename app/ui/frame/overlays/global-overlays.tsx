import { askRequest } from '../../controls/layers/ask.ts';
import { Lazy, lazyView } from '../../controls/lazy.tsx';
import { storeLoaded } from '../../data/load/store-state.ts';
import { paletteOpen, shortcutsOpen } from '../../foundation/page-signals.ts';
import { lazyOverlays } from './overlays.ts';

const palette = new Lazy(async () => (await import('../palette/command-palette.tsx')).CommandPalette);
const LazyAskDialog = lazyView(async () => (await import('../../controls/layers/ask-dialog.tsx')).AskDialog);
const LazyShortcuts = lazyView(async () => (await import('../shortcuts/shortcuts-dialog.tsx')).ShortcutsDialog);

export function GlobalOverlays() {
  // The palette comes right behind the first screen, so that it misses none of the keys that follow its shortcut.
  const Palette = (storeLoaded.value || paletteOpen.value) && palette.get();
  return (
    <>
      {Palette && <Palette />}
      {shortcutsOpen.value && <LazyShortcuts />}
      {Object.entries(lazyOverlays).map(([name, { open, view }]) => {
        const Overlay = open() && view.get();
        return Overlay && <Overlay key={name} />;
      })}
      {(storeLoaded.value || askRequest.value) && <LazyAskDialog />}
    </>
  );
}
