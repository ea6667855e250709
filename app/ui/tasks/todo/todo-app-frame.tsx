import { useEffect } from 'preact/hooks';
import { splitMessageParts } from '../../../../common/blocks/message/split-message-parts.ts';
import { Button } from '../../controls/button.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { MiniAppFrame } from '../../conversation/mini-apps/mini-app-frame.tsx';
import { showMessage } from '../../conversation/show-message.ts';
import { holdLines, linesOf, loadLinesOnce } from '../../data/lines/lines-store.ts';

/** The mini-app stays in its message; when that is not among the loaded lines, a button leads there. */
export function TodoAppFrame({ chatId, messageId, index }: { chatId: string; messageId: string; index: number }) {
  useEffect(() => holdLines(chatId), [chatId]);
  const { loading } = useLoad(() => loadLinesOnce(chatId), [chatId]);
  const body = linesOf(chatId).find(({ id }) => id === messageId)?.body ?? '';
  const app = splitMessageParts(body).find((part) => part.kind === 'app' && part.index === index);
  if (app?.kind === 'app')
    return <MiniAppFrame messageId={messageId} index={index} attrs={app.attrs} html={app.html} />;
  return (
    <div>
      {loading ? <Spinner size={16} /> : <Button onClick={() => showMessage(chatId, messageId)}>Open in chat</Button>}
    </div>
  );
}
