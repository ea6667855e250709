import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { announceItem } from './announce.ts';
import { buildItem } from './build-item.ts';
import { expireRow, insertKnowledgeRow, rowItem } from './knowledge-rows.ts';
import { nextNoteEnd } from './note-end.ts';

// Items that belong to no note: each correction is a new row that supersedes the old one.

export type KnowledgeChange = Partial<Pick<KnowledgeItem, 'title' | 'body'>>;

export function requireRow(db: Database, id: string): KnowledgeItem {
  return rowItem(db, id) ?? throwNotFound('Knowledge item');
}

export function requireCurrentRow(db: Database, id: string, verb: 'Correct' | 'Pin'): KnowledgeItem {
  const row = requireRow(db, id);
  if (row.expiredAt === undefined) return row;
  throw new OstrelError('conflict', `This item was already corrected or expired. ${verb} the newest version.`);
}

export function correctRow(services: Services, id: string, change: KnowledgeChange, by: string): KnowledgeItem {
  const { db, clock, secrets } = services;
  const now = clock.now();
  return db.tx(() => {
    const old = requireCurrentRow(db, id, 'Correct');
    const validTo = nextNoteEnd(old, 'unless past', now);
    const input = { ...old, ...dropUndefined(change), validTo, id: undefined, createdBy: by, supersedes: id };
    const successor = buildItem(input, now, (text) => secrets.redact(text));
    expireRow(db, id, now);
    insertKnowledgeRow(db, successor);
    announceItem(services, { ...old, expiredAt: now });
    return announceItem(services, successor);
  });
}
