import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import type { Services } from '../../services.ts';
import { emptyWriteAheadLog } from '../../storage/log-thread/empty-write-ahead-log.ts';

export function announceItem({ db, bus }: Services, item: KnowledgeItem): KnowledgeItem {
  db.afterCommit(() => bus.emit('knowledge.upserted', item));
  return item;
}

export function announceRemoved(services: Services, ids: string[]): void {
  services.db.afterCommit(() => {
    services.bus.emit('knowledge.removed', { ids });
    emptyWriteAheadLog(services);
  });
}
