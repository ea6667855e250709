import { dropUndefined } from '../../../../common/columns.ts';
import type { Environment } from '../../../outside/addresses.ts';

const inherited = ['HOME', 'LOGNAME', 'PATH', 'SHELL', 'TERM', 'USER', 'LANG', 'LC_ALL', 'TMPDIR'];
const inheritedOnWindows = [
  'APPDATA',
  'HOMEDRIVE',
  'HOMEPATH',
  'LOCALAPPDATA',
  'PATH',
  'PATHEXT',
  'PROCESSOR_ARCHITECTURE',
  'SYSTEMDRIVE',
  'SYSTEMROOT',
  'WINDIR',
  'COMSPEC',
  'TEMP',
  'TMP',
  'USERNAME',
  'USERPROFILE',
  'PROGRAMFILES',
  'PROGRAMFILES(X86)',
  'PROGRAMDATA',
  'ALLUSERSPROFILE',
];

/** An app's program gets the few variables that every program needs, and its own: never a key that the runtime was given. */
export function programEnv(own: Environment, env: Environment, platform: NodeJS.Platform): Record<string, string> {
  const onWindows = platform === 'win32';
  const names = new Set(onWindows ? inheritedOnWindows : inherited);
  const keyOf = (name: string) => (onWindows ? name.toUpperCase() : name);
  const replaced = new Set(Object.keys(own).map(keyOf));
  // A value that begins with "()" is a function of an old shell.
  const kept = Object.entries(env).filter(
    ([name, value]) => names.has(keyOf(name)) && !replaced.has(keyOf(name)) && !value?.startsWith('()'),
  );
  return dropUndefined<NodeJS.ProcessEnv>(Object.fromEntries([...kept, ...Object.entries(own)])) as Record<
    string,
    string
  >;
}
