import { groupDigits } from '../../../../../common/devices/pair-code.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

export async function makeNewCompanyId(): Promise<void> {
  const made = await runOrNotify(() => rpc.call('remote.newCompanyId'), 'Could not make a new Company ID');
  if (made) showToast({ title: 'New Company ID', body: groupDigits(made.companyId) });
}
