import './shortcuts-dialog.css';
import type { BubbleState } from '../../../../common/desktop/web-tab-record.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { enterSends } from '../../data/settings.ts';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import { canCall } from '../../foundation/link/session.ts';
import { shortcutsOpen } from '../../foundation/page-signals.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isPcWindow, osName } from '../../foundation/platform.ts';
import { comboLabel, shortcutList } from '../../foundation/shortcuts.ts';

export function ShortcutsDialog() {
  return (
    <Dialog
      open={shortcutsOpen.value}
      onClose={() => (shortcutsOpen.value = false)}
      title="Keyboard shortcuts"
      width={440}
    >
      <ShortcutsHelp />
    </Dialog>
  );
}

function ShortcutsHelp() {
  const bubble = useLoad(async () => desktopApi?.bubbleState?.(), []).data;
  return (
    <div class="shortcuts-help stack">
      {shortcutGroups(bubble).map(({ title, rows }) => (
        <section key={title}>
          <h3>{title}</h3>
          <ul>
            {rows.map(({ label, keys }) => (
              <li key={label}>
                {label}
                <kbd>{keys}</kbd>
              </li>
            ))}
          </ul>
        </section>
      ))}
      {desktopApi?.workspaceBrowser && <small>Browser tabs use the same keys as Chrome.</small>}
    </div>
  );
}

interface ShortcutRow {
  label: string;
  keys: string;
}

/** The shortcuts that work on this device, by where they work. */
function shortcutGroups(bubble: BubbleState | undefined) {
  const mac = osName === 'mac';
  const keys = (combo: string) => comboLabel(combo, mac);
  const group = (title: string, rows: (ShortcutRow | false | undefined)[]) => ({
    title,
    rows: rows.filter((row) => !!row),
  });
  // Wayland gives no app a key that another one has the focus for.
  const fromAnywhere = bubble !== undefined && !bubble.wayland;
  const groups = [
    group('Tamsel', [
      ...shortcutList().map(({ label, combo }) => ({ label, keys: keys(combo) })),
      isPcWindow && { label: 'Text bigger, smaller, normal', keys: `${keys('mod')} + / − / 0` },
      desktopApi?.onFeedbackKey !== undefined &&
        feedbackAvailable() && { label: 'Feedback', keys: keys('mod+shift+f') },
    ]),
    group('Message field', [
      { label: 'Send', keys: keys(enterSends.value ? 'Enter' : 'mod+Enter') },
      { label: 'New line', keys: keys(enterSends.value ? 'shift+Enter' : 'Enter') },
    ]),
    group('Messages', [
      { label: 'From the message field to the messages', keys: keys('shift+Tab') },
      { label: 'Next question, then back to the message field', keys: 'Tab' },
      { label: 'Previous or next message', keys: '↑ / ↓' },
    ]),
    group(pcText('From any app on this computer'), [
      fromAnywhere && bubble.available && { label: 'Open or close the bubble', keys: keys('mod+alt+n') },
      fromAnywhere &&
        canCall('work.stop') && {
          label: 'Stop all agent work, while agents work',
          keys: mac ? '⌃⌥⇧X' : 'Ctrl+Alt+Shift+X',
        },
    ]),
  ];
  return groups.filter(({ rows }) => rows.length > 0);
}
