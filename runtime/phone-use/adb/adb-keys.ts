import { throwBadRequest } from '../../../common/errors.ts';

/** The names of the keys that an agent may press, and what Android calls them. */
const keys = {
  back: 'BACK',
  home: 'HOME',
  recents: 'APP_SWITCH',
  app_switch: 'APP_SWITCH',
  enter: 'ENTER',
  delete: 'DEL',
  backspace: 'DEL',
  del: 'DEL',
  forward_delete: 'FORWARD_DEL',
  tab: 'TAB',
  escape: 'ESCAPE',
  esc: 'ESCAPE',
  space: 'SPACE',
  up: 'DPAD_UP',
  down: 'DPAD_DOWN',
  left: 'DPAD_LEFT',
  right: 'DPAD_RIGHT',
  center: 'DPAD_CENTER',
  menu: 'MENU',
  search: 'SEARCH',
  volume_up: 'VOLUME_UP',
  volume_down: 'VOLUME_DOWN',
  page_up: 'PAGE_UP',
  page_down: 'PAGE_DOWN',
  move_home: 'MOVE_HOME',
  move_end: 'MOVE_END',
  wakeup: 'WAKEUP',
};

const changing = new Set(['ENTER', 'DEL', 'FORWARD_DEL', 'SPACE', 'DPAD_CENTER', 'MENU', 'SEARCH']);
const names = Object.keys(keys);
const codes = new Map(Object.entries(keys).map(([name, code]) => [name, `KEYCODE_${code}`]));

/** Takes Android's own names too. */
export function keyCodeOf(key: string): string | undefined {
  const name = key.trim();
  const code = codes.get(name.toLowerCase()) ?? name.toUpperCase();
  return [...codes.values()].includes(code) ? code : undefined;
}

export function requireKeyCode(key: string): string {
  const code = keyCodeOf(key);
  return code ?? throwBadRequest(`Key "${key}" is not one of the keys this tool sends. Keys: ${names.join(', ')}.`);
}

/** It only moves or leaves. */
export function isQuietKey(key: string): boolean {
  const code = keyCodeOf(key)?.replace('KEYCODE_', '');
  return code !== undefined && !changing.has(code);
}
