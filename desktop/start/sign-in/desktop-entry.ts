import { copyFileSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { slugOf } from '../../../common/text/slug.ts';
import type { LauncherContext } from './launcher-context.ts';
import { writeChanged } from './write-changed.ts';

interface Entry {
  name: string;
  command: string[];
  icon: string;
  more?: string[];
}

/** How the desktop lists a program, and starts it at sign-in. */
export function desktopEntry({ name, command, icon, more = [] }: Entry): string[] {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    'Comment=Local-first AI ostrel: agents, chats, tasks and a calm to-do list',
    `Exec=${command.join(' ')}`,
    `Icon=${icon}`,
    'Terminal=false',
    'Categories=Office;',
    'StartupWMClass=tamsel',
    ...more,
    '',
  ];
}

export function quotedForEntry(word: string): string {
  return `"${word.replaceAll('\\', '\\\\\\\\').replace(/["`$]/g, '\\\\$&').replaceAll('%', '%%')}"`;
}

/** On Linux, where the desktop itself starts what lies in this folder. */
export async function applyAutostart(on: boolean, context: LauncherContext): Promise<void> {
  const { configHome, name, executable, args, icon } = context;
  const file = join(configHome, 'autostart', `${slugOf(name)}.desktop`);
  const command = [executable, ...args].map(quotedForEntry);
  if (on) writeChanged(file, desktopEntry({ name, command, icon, more: ['X-GNOME-Autostart-enabled=true'] }));
  else rmSync(file, { force: true });
}

/** An AppImage is installed by nobody, so it lists itself among the desktop's programs, where it lies now. */
export function listAppImage(appImage: string, icon: string, dataHome: string): void {
  const ownIcon = join(dataHome, 'icons', 'tamsel.png');
  mkdirSync(dirname(ownIcon), { recursive: true });
  copyFileSync(icon, ownIcon);
  const command = [quotedForEntry(appImage), '%U'];
  writeChanged(
    join(dataHome, 'applications', 'tamsel.desktop'),
    desktopEntry({ name: 'Tamsel', command, icon: ownIcon }),
  );
}
