import { pcText } from '../../foundation/pc-text.ts';
import { comboLabel, shortcutList } from '../../foundation/shortcuts.ts';

type Flag = 'mac' | 'desktopApp' | 'enterSends' | 'feedback' | 'bubble' | 'global' | 'stopWork' | 'browser';

interface ShortcutRow {
  label: string;
  keys: string;
}

/** The shortcuts that work on this device, by where they work. */
export function shortcutGroups(flags: Partial<Record<Flag, boolean>>) {
  const { mac = false, desktopApp, enterSends, feedback, bubble, global, stopWork, browser } = flags;
  const keys = (combo: string) => comboLabel(combo, mac);
  const group = (title: string, rows: (ShortcutRow | false | undefined)[]) => ({
    title,
    rows: rows.filter((row) => !!row),
  });
  const groups = [
    group('Tamsel', [
      ...shortcutList().map(({ label, combo }) => ({ label, keys: keys(combo) })),
      desktopApp && { label: 'Text bigger, smaller, normal', keys: `${keys('mod')} + / − / 0` },
      feedback && { label: 'Feedback', keys: keys('mod+shift+f') },
    ]),
    group('Message field', [
      { label: 'Send', keys: keys(enterSends ? 'Enter' : 'mod+Enter') },
      { label: 'New line', keys: keys(enterSends ? 'shift+Enter' : 'Enter') },
    ]),
    group('Messages', [
      { label: 'From the message field to the messages', keys: keys('shift+Tab') },
      { label: 'Next question, then back to the message field', keys: 'Tab' },
      { label: 'Previous or next message', keys: '↑ / ↓' },
    ]),
    group(pcText('From any app on this computer'), [
      global && bubble && { label: 'Open or close the bubble', keys: keys('mod+alt+n') },
      global &&
        stopWork && { label: 'Stop all agent work, while agents work', keys: mac ? '⌃⌥⇧X' : 'Ctrl+Alt+Shift+X' },
    ]),
  ];
  return {
    groups: groups.filter(({ rows }) => rows.length > 0),
    note: browser ? 'Browser tabs use the same keys as Chrome.' : undefined,
  };
}
