import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { together } from '../../../controls/listen.ts';
import { allOf } from '../../../data/load/first-of.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { useChatTopic } from '../use-chat-topic.ts';

/** The chat's videos, and the one named, which may first have been shown in another chat. */
export function useChatVideos(conversationId: string, fileId?: string): { videos?: MediaEntry[]; error?: string } {
  const [state, setState] = useState<{ videos?: MediaEntry[]; error?: string }>({});
  useChatTopic(conversationId);
  useEffect(() => {
    let turn = 0;
    /** What was announced since the last list was asked for; its answer may be older. */
    let announced: MediaEntry[] = [];

    async function load(): Promise<void> {
      const mine = ++turn;
      announced = [];
      try {
        const [listed, named] = await Promise.all([
          allOf(
            (part) => rpc.call('media.list', { ...part, conversationId, kind: 'video' }),
            200,
            ({ fileId }) => fileId,
          ),
          fileId ? rpc.call('media.list', { fileIds: [fileId] }).catch(() => []) : [],
        ]);
        if (mine === turn) setState({ videos: latestOfEach([...named, ...listed, ...announced]) });
      } catch (error) {
        if (mine === turn) setState(({ videos }) => ({ videos, error: errorText(error) }));
      }
    }

    function take(entry: MediaEntry): void {
      if (entry.kind !== 'video' || (entry.conversationId !== conversationId && entry.fileId !== fileId)) return;
      announced.push(entry);
      setState((known) => (known.videos ? { videos: latestOfEach([...known.videos, entry]) } : known));
    }

    setState({});
    void load();
    return together(rpc.onOpen(load), rpc.on('media.upserted', take), () => turn++);
  }, [conversationId, fileId]);
  return state;
}

function latestOfEach(entries: MediaEntry[]): MediaEntry[] {
  return [...new Map(entries.map((entry) => [entry.fileId, entry])).values()];
}
