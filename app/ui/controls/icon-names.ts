/** Phosphor's names. The build ships exactly these. */
export const iconNames = [
  'app-window',
  'arrow-down',
  'arrow-left',
  'arrow-up',
  'bell-slash',
  'caret-down',
  'caret-right',
  'chat-circle',
  'chat-circle-dots',
  'check',
  'checks',
  'clock',
  'copy',
  'paperclip',
  'push-pin',
  'sidebar-simple',
  'squares-four',
  'stop-circle',
  'tree-structure',
  'warning-circle',
  'x',
] as const;

export type IconName = (typeof iconNames)[number];
