import { errorText } from '../../../../../common/errors.ts';
import type { Sent } from '../../../../../common/methods/methods.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import type { Tone } from '../../../controls/tone.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { replaceAccount } from '../accounts/account-actions.ts';
import { askWhoseServer } from '../accounts/own-server.ts';
import { answers } from '../accounts/plans.ts';
import { watchAccount } from '../accounts/watch-account.ts';
import { modelsText } from './connection-draft.ts';

export interface FormMessage {
  text: string;
  tone: Tone;
  failedTest?: boolean;
}

export async function testEndpoint(endpoint: Sent<'accounts.test'>): Promise<FormMessage> {
  try {
    const { models } = await rpc.call('accounts.test', endpoint);
    const failedTest = models.length === 0;
    return { text: modelsText(models), tone: failedTest ? 'error' : 'ok', failedTest };
  } catch (error) {
    return { text: errorText(error), tone: 'error', failedTest: true };
  }
}

export async function addConnection(connection: Sent<'accounts.add'>, replaces?: Account): Promise<void> {
  const added = await (replaces ? replaceAccount(replaces, connection) : rpc.call('accounts.add', connection));
  void askWhoseServer(added);
  void announceWhenChecked(added.id);
}

async function announceWhenChecked(id: string): Promise<void> {
  const checked = await watchAccount(id, (account) => (account?.state === 'unknown' ? undefined : account));
  if (checked && answers(checked)) showToast({ title: `${checked.label} added` });
}
