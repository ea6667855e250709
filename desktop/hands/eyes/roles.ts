/** As the runtime names elements on every system, in the order of AT-SPI's numbers. What is missing there is a "group". */
const roles =
  `unknown text window image image calendar pane checkbox menuitem window headeritem combobox edit button pane slider
  window pane pane window group pane window window pane pane image image window text pane list listitem menuitem menubar
  menuitem window tabitem tab pane edit menu progressbar button radiobutton menuitem pane headeritem scrollbar pane
  separator slider spinner pane statusbar table dataitem headeritem headeritem menuitem edit edit button toolbar tooltip
  tree tree unknown pane window unknown header group text separator window edit edit pane edit image text document text
  group group unknown group hyperlink window dataitem treeitem document document document document document group list
  group image group group progressbar titlebar`.split(/\s+/);
const later: Record<number, string> = { 114: 'slider', 116: 'text', 129: 'splitbutton' };

export const role = {
  checkBox: 7,
  checkMenuItem: 8,
  label: 29,
  menuBar: 34,
  popupMenu: 41,
  passwordText: 40,
  radioMenuItem: 45,
  tableRow: 90,
  toggleButton: 62,
  window: 69,
} as const;

export function roleName(number: number): string {
  return roles[number] ?? later[number] ?? 'group';
}

/** Bits of an element's state. */
export const state = {
  active: 1,
  checked: 4,
  editable: 7,
  enabled: 8,
  expandable: 9,
  expanded: 10,
  focusable: 11,
  focused: 12,
  pressed: 20,
  selectable: 22,
  selected: 23,
  sensitive: 24,
  showing: 25,
  managesDescendants: 31,
  multiLine: 17,
  indeterminate: 32,
} as const;
