import { useEffect, useState } from 'preact/hooks';
import type { LineReceipt } from '../../../../../common/chats/method-answers.ts';
import { together } from '../../../controls/listen.ts';
import type { Line } from '../../../data/lines/line.ts';
import { isOwnLine } from '../../../data/lines/line.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';

const receiptRefreshMs = 300;
const askedLines = 60;

/** By line id: which other devices hold the newest of the person's lines. */
export function useReceipts(conversationId: string, lines: readonly Line[]): Record<string, LineReceipt> {
  const [receipts, setReceipts] = useState<Record<string, LineReceipt>>({});
  const ids = lines
    .filter((line) => isOwnLine(line) && line.state === 'final')
    .slice(-askedLines)
    .map(({ id }) => id);
  const mayAsk = ids.length > 0 && rpc.isOpen && canCall('sync.receipts');
  useEffect(() => {
    if (!mayAsk) return undefined;
    let current = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = () =>
      rpc.call('sync.receipts', { conversationId, ids }).then(
        (answer) => current && setReceipts(answer),
        () => {},
      );
    const askSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(ask, receiptRefreshMs);
    };
    askSoon();
    return together(rpc.on('sync.seen', askSoon), () => {
      current = false;
      clearTimeout(timer);
    });
  }, [conversationId, mayAsk, ids.join()]);
  return receipts;
}
