import { deleteKnowledgeRows } from '../../../memory/knowledge/knowledge-rows.ts';
import type { Services } from '../../../services.ts';
import { emitArrived } from '../../../storage/arrived.ts';
import type { TableRules } from './table-kind.ts';

export function knowledgeRules(services: Services): TableRules {
  const { db } = services;
  return {
    drop: (id) => {
      deleteKnowledgeRows(db, [id]);
      db.afterCommit(() => emitArrived(services, 'knowledge.removed', { ids: [id] }));
    },
  };
}
