import { useEffect } from 'preact/hooks';
import type { SecurityMode } from '../../../../common/security/security-settings.ts';
import type { SecurityTopic, SecurityTopicEntry } from '../../../../common/security/security-topics.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { together } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';

export interface TopicTexts {
  mode: SecurityMode;
  /** Absent until they have come, and after a failed read. */
  entries?: SecurityTopicEntry[];
  error?: string;
  /** What others have written since the text read `over` stays beside it. Null brings the standard text back. */
  save(topic: SecurityTopic, text: string | null, over?: string): Promise<true>;
}

export function useTopicTexts(mode: SecurityMode): TopicTexts {
  const load = useLoad(async () => ({ mode, entries: await rpc.call('security.topics', { mode }) }), [mode]);
  const latest = useLatest(load);
  const { reload } = load;
  useEffect(
    () => together(rpc.on('settings.updated', reload), rpc.on('securityTexts.changed', reload), rpc.onOpen(reload)),
    [],
  );

  async function save(topic: SecurityTopic, text: string | null, over?: string): Promise<true> {
    const saved = await rpc.call('security.saveTopic', { mode, topic, text, over });
    const { data, setData } = latest.current;
    if (data?.mode === mode)
      setData({ mode, entries: data.entries.map((entry) => (entry.topic === topic ? saved : entry)) });
    return true;
  }

  return {
    mode,
    save,
    error: load.error,
    entries: !load.error && load.data?.mode === mode ? load.data.entries : undefined,
  };
}
