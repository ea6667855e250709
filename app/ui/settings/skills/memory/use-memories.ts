import { useEffect } from 'preact/hooks';
import type { KnowledgeItem } from '../../../../../common/records/knowledge.ts';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { together } from '../../../controls/listen.ts';
import { onFileSaved } from '../../../data/files/saved-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

const pageSize = 200;
const maxPages = 50;
const quietMs = 600;

/** The notes of the memory folder, read again once changes have come to rest. */
export function useMemories() {
  const { data, error, reload } = useLoad(readInTurn, []);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const soon = () => {
      clearTimeout(timer);
      timer = setTimeout(reload, quietMs);
    };
    return together(
      onFileSaved(soon),
      rpc.on('knowledge.upserted', soon),
      rpc.on('knowledge.removed', soon),
      rpc.on('knowledge.sharing', soon),
      rpc.onOpen(soon),
      () => clearTimeout(timer),
    );
  }, []);
  return { entries: data, error };
}

let running: Promise<unknown> = Promise.resolve();
let waiting: Promise<KnowledgeItem[]> | undefined;

/** One read at a time; all who ask meanwhile share the next. */
function readInTurn(): Promise<KnowledgeItem[]> {
  waiting ??= running.then(() => {
    waiting = undefined;
    return readAll();
  });
  running = waiting.catch(() => {});
  return waiting;
}

async function readAll(): Promise<KnowledgeItem[]> {
  const entries: KnowledgeItem[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < maxPages && (page === 0 || cursor); page++) {
    const { items, next } = await rpc.call('knowledge.list', { limit: pageSize, cursor });
    entries.push(...items.filter(({ id }) => /\.md$/i.test(id)));
    cursor = next;
  }
  return entries;
}
