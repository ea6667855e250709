import { firstChars } from '../../text/cut-text.ts';

const appPermissions = ['microphone', 'camera', 'clipboard-write'] as const;
export type AppPermission = (typeof appPermissions)[number];

export interface AppAttrs {
  todo: boolean;
  expand: boolean;
  permissions: AppPermission[];
  title?: string;
}

const attribute = /([A-Za-z_][\w-]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+)))?/g;
const maxTitleChars = 120;

export function isAppPermission(word: unknown): word is AppPermission {
  return appPermissions.some((permission) => permission === word);
}

/** Reads what follows "app" on the opening line of a mini-app's fence. */
export function parseAppAttrs(text: string): AppAttrs {
  const attrs: AppAttrs = { todo: false, expand: false, permissions: [] };
  for (const [, written = '', doubleQuoted, singleQuoted, bare] of text.matchAll(attribute)) {
    const name = written.toLowerCase();
    const value = (doubleQuoted ?? singleQuoted ?? bare ?? '').trim();
    if (name === 'title' && value) {
      attrs.title = firstChars(value, maxTitleChars);
    } else if (name === 'todo' || name === 'expand') {
      attrs[name] = !/^(?:false|no|0|off)$/i.test(value);
    } else if (name === 'permissions' || name === 'permission') {
      const words = value.toLowerCase().split(/[\s,]+/);
      attrs.permissions = words.filter(isAppPermission);
    }
  }
  return attrs;
}
