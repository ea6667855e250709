import { humanId } from '../../../../../../common/ids.ts';
import { isPlainObject } from '../../../../../../common/json.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { statusText } from './status-texts.ts';

interface KeptQuote {
  text: string;
  authorId: string;
  at?: number;
  conversationId?: string;
  messageId?: string;
}

/** The words that a status line keeps from another chat. */
export function keptQuote(line: Line): KeptQuote | undefined {
  const quote = line.kind === 'status' && line.meta.status?.details?.quote;
  if (!isPlainObject(quote)) return undefined;
  const filled = (value: unknown) => (typeof value === 'string' && value) || undefined;
  return {
    text: statusText(line),
    authorId: filled(quote.authorId) ?? humanId,
    at: typeof quote.at === 'number' ? quote.at : undefined,
    conversationId: filled(quote.conversationId),
    messageId: filled(quote.messageId),
  };
}
