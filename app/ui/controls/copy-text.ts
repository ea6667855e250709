import { writeClipboard } from './clipboard.ts';
import { runOrNotify, showToast } from './notices/toasts.ts';

export async function copyText(text: string, title = 'Copied'): Promise<void> {
  await runOrNotify(async () => {
    await writeClipboard(text);
    showToast({ title }, 1500);
  }, 'Could not copy');
}
