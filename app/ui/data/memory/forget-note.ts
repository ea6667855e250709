import { confirmDialog } from '../../controls/layers/ask.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';

/** Asks first. `onForgotten` runs once the note is gone. */
export async function forgetNote(
  { id, title }: { id: string; title: string },
  onForgotten?: () => unknown,
): Promise<void> {
  const sure = await confirmDialog({
    title: 'Forget this memory?',
    body: `“${title}”, its older versions and what agents keep of its words are deleted. Chats stay as they are. This cannot be undone.`,
    confirmLabel: 'Forget',
    danger: true,
  });
  if (sure)
    await runOrNotify(async () => {
      await rpc.call('knowledge.forget', { id, confirm: true });
      await onForgotten?.();
    }, 'Could not forget it');
}
