import { AskDialog } from '../../controls/layers/ask-dialog.tsx';
import { CommandPalette } from '../palette/command-palette.tsx';
import { ShortcutsDialog } from '../shortcuts/shortcuts-dialog.tsx';
import { lazyOverlays } from './overlays.ts';

export function GlobalOverlays() {
  return (
    <>
      <CommandPalette />
      <ShortcutsDialog />
      {Object.entries(lazyOverlays).map(([name, { open, view }]) => {
        const Overlay = open() && view.get();
        return Overlay && <Overlay key={name} />;
      })}
      <AskDialog />
    </>
  );
}
