import { OstrelError } from '../../common/errors.ts';
import type { Services } from '../services.ts';

type ViewKind = 'conversations' | 'tasks' | 'agents' | 'accounts';

const origins = 'sync.origin';

/** On a member's PC: the PC of the company through which that record of the company came. Nothing for any other record. */
export function originOf({ kv }: Pick<Services, 'kv'>, kind: ViewKind, id: string): string | undefined {
  return kv.get<string>(origins, `${kind}/${id}`);
}

/** On a member's PC: which of these records are the company's. */
export function companysAmong({ kv }: Pick<Services, 'kv'>, kind: ViewKind, ids: readonly string[]): Set<string> {
  const keys = kv.among(
    origins,
    ids.map((id) => `${kind}/${id}`),
  );
  return new Set([...keys].map((key) => key.slice(kind.length + 1)));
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
