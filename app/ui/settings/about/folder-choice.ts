import { runOrNotify } from '../../controls/notices/toasts.ts';
import { desktopApi } from '../../foundation/hosts.ts';

const pick = desktopApi?.files?.pickFolder;

/** Only the desktop window can show the PC's folders. */
export const canPickFolder = pick !== undefined;

/** Nothing when the person cancels. */
export async function pickFolder(
  purpose: 'backup' | 'restore' | 'import' | 'chats' | 'workspace',
): Promise<string | undefined> {
  return (await runOrNotify(() => pick?.(purpose), 'Could not choose a folder')) ?? undefined;
}
