import { useLayoutEffect } from 'preact/hooks';
import { rpc } from '../../foundation/link/rpc.ts';

/** A pane may show a chat that is neither on screen nor recent, and whose events the page does not hear by itself. */
export function useChatTopic(conversationId: string): void {
  useLayoutEffect(() => {
    const topics = [`chat:${conversationId}`];
    rpc.subscribe(topics);
    return () => rpc.unsubscribe(topics);
  }, [conversationId]);
}
