import { signal } from '@preact/signals';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';

export const inboxOpen = signal(false);

/** Whether this PC opens what people report: only the maker's own do. */
export function useReceivesFeedback(): boolean {
  const asked = canCall('feedback.status') && canCall('feedback.inboxList');
  const status = useLoad(async () => (asked ? rpc.call('feedback.status') : undefined), [asked, session.value]);
  return status.data?.receiving === true;
}
