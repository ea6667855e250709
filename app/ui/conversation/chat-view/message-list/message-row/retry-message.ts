import { toastError } from '../../../../controls/notices/toasts.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';

export async function retryMessage(messageId: string): Promise<void> {
  await rpc.call('messages.retry', { messageId }).catch((error) => toastError(error, 'Retry failed'));
}
