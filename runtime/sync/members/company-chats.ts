import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';

/** On a member's PC: the PC of the company through which that record of the company came. Nothing for any other record. */
export function originOf(
  { kv }: Pick<Services, 'kv'>,
  kind: 'conversations' | 'tasks' | 'agents' | 'accounts',
  id: string,
): string | undefined {
  return kv.get<string>('sync.origin', `${kind}/${id}`);
}

export function companyPcOf(services: Pick<Services, 'kv'>, chatId: string): string | undefined {
  return originOf(services, 'conversations', chatId);
}

/** What was changed here alone would stand until the company's next word, and nobody else would see it. */
export function refuseOnCompanyChat(services: Pick<Services, 'kv'>, chatId: string): void {
  if (!companyPcOf(services, chatId)) return;
  const text = 'This chat belongs to the company you work for. It is changed there, not on this PC alone.';
  throw new OstrelError('forbidden', text, { details: { conversationId: chatId } });
}
