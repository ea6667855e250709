// The page's keyboard shortcuts. A combo is "mod" (Ctrl, on macOS ⌘), "alt", "shift" and the key, in lower case: "mod+k".
import { closestTo, editableFields } from '../controls/listen.ts';
import { osName } from './platform.ts';

interface ShortcutHelp {
  label: string;
  shown?(): boolean;
}

const shortcutRegistry = new Map<string, { handler(): void; help?: ShortcutHelp }>();

const modifierLabels: Record<string, [mac: string, other: string]> = {
  mod: ['⌘', 'Ctrl'],
  shift: ['⇧', 'Shift'],
  alt: ['⌥', 'Alt'],
};

export function registerShortcut(combo: string, handler: () => void, help?: ShortcutHelp): () => void {
  shortcutRegistry.set(combo, { handler, help });
  // The same listener is only ever added once.
  addEventListener('keydown', onShortcutKey);
  return () => {
    if (shortcutRegistry.get(combo)?.handler === handler) shortcutRegistry.delete(combo);
  };
}

export function shortcutList(): { combo: string; label: string }[] {
  return [...shortcutRegistry].flatMap(([combo, { help }]) =>
    help && (help.shown?.() ?? true) ? { combo, label: help.label } : [],
  );
}

export function comboLabel(combo: string, mac = osName === 'mac'): string {
  const labels = combo
    .split(/\+(?!$)/)
    .map((part) => modifierLabels[part]?.[mac ? 0 : 1] ?? (part.length === 1 ? part.toUpperCase() : part));
  return labels.join(mac ? '' : '+');
}

export function hasCommandKey({ metaKey, ctrlKey }: KeyboardEvent): boolean {
  return osName === 'mac' ? metaKey : ctrlKey;
}

function comboOf(event: KeyboardEvent): string {
  // A browser's autofill sends key events without a key.
  return [hasCommandKey(event) && 'mod', event.altKey && 'alt', event.shiftKey && 'shift', event.key?.toLowerCase()]
    .filter(Boolean)
    .join('+');
}

function onShortcutKey(event: KeyboardEvent): void {
  if (event.defaultPrevented) return;
  const combo = comboOf(event);
  const shortcut = shortcutRegistry.get(combo);
  if (!shortcut || (closestTo(event, editableFields) && !combo.startsWith('mod'))) return;
  event.preventDefault();
  shortcut.handler();
}
