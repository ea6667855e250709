import type { JsonObject } from '../../../common/json.ts';
import type { SqlValue } from '../../storage/database.ts';
import { type ItemKind, kindLetters } from '../../turns/ledger/context-item.ts';

/** The columns of a context row that travel, in the order of the wire. */
export const rowColumns = [
  'agent_id',
  'conversation_id',
  'item_id',
  'kind',
  'run_id',
  'order',
  'created_at',
  'tokens',
  'title',
  'state',
  'condensed',
  'pinned_until',
  'origin_engine',
  'origin_model',
  'ref',
  'applied',
  'marked_by',
  'mark_reason',
  'marked_at',
  'bytes',
  'pruned_at',
] as const;

export interface RecordRow extends Record<string, SqlValue> {
  agent_id: string;
  conversation_id: string;
  item_id: string;
  kind: ItemKind;
  order: number;
  created_at: number;
  state: string;
}

/** Which row a key names: the agent's id, the thread and the item's id, with a slash between them. */
export function rowAt(key: string): { agentId: string; thread: string; itemId: string } | undefined {
  const [, agentId, thread, itemId] = /^([^/]+)\/(.+)\/([^/]+)$/s.exec(key) ?? [];
  return agentId && thread && itemId ? { agentId, thread, itemId } : undefined;
}

export function keyOfRow({ agent_id, conversation_id, item_id }: RecordRow): string {
  return `${agent_id}/${conversation_id}/${item_id}`;
}

const states = ['keep', 'condensed', 'hidden'];
const ids = ['agent_id', 'conversation_id', 'run_id', 'origin_engine', 'origin_model', 'ref', 'marked_by'];
const texts = ['condensed', 'mark_reason'];
const counts = ['pinned_until', 'marked_at', 'pruned_at'];
const maxId = 200;

/** The row as another PC sent it; nothing for what is none. */
export function readRow(value: JsonObject): RecordRow | undefined {
  const isText = (name: string, max = Infinity) => typeof value[name] === 'string' && value[name].length <= max;
  const isCount = (name: string, least = 0) => Number.isSafeInteger(value[name]) && Number(value[name]) >= least;
  const isRow =
    isText('agent_id', maxId) &&
    isText('conversation_id', maxId) &&
    /^[mtsrafc][1-9]\d{0,11}$/.test(String(value.item_id)) &&
    Object.hasOwn(kindLetters, String(value.kind)) &&
    states.includes(String(value.state)) &&
    states.includes(String(value.applied)) &&
    isText('title') &&
    isCount('order', 1) &&
    ['created_at', 'tokens', 'bytes'].every((name) => isCount(name)) &&
    ids.every((name) => value[name] == null || isText(name, maxId)) &&
    texts.every((name) => value[name] == null || isText(name)) &&
    counts.every((name) => value[name] == null || isCount(name));
  return isRow ? (Object.fromEntries(rowColumns.map((name) => [name, value[name] ?? null])) as RecordRow) : undefined;
}
