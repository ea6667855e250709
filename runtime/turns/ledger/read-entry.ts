import type { EachField } from '../../../common/columns.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { RunItem } from '../../../common/records/run.ts';
import type { HistoryItem } from '../../engines/contract/session-requests.ts';
import { lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import type { Services } from '../../services.ts';
import { RunItemStore } from '../../storage/runs/run-item-store.ts';
import { saidToTurn } from '../reader/turn-reader.ts';
import { type ContextItem, refTarget } from './context-item.ts';
import type { ThreadStore, Wording } from './thread-store.ts';

export type EntryCall = NonNullable<HistoryItem['call']>;

/** An item with what it holds. Neither text nor call: its original is gone. */
export interface Entry extends ContextItem, Pick<Wording, 'opens' | 'kept' | 'direct' | 'quotes'> {
  text: string;
  call?: EntryCall;
  /** What lets a provider take a thought back. */
  signed?: { signature: string; accountId: string; model: string };
  /** The stored file with the whole of an output that the journal has cut. */
  outputBlob?: string;
}

const withoutResult = 'This call was cut off before its result came; whether it had an effect is unknown.';

export function readLedgerEntry(services: Services, store: ThreadStore, item: ContextItem): Entry {
  const { text, opens, callItemId, kept, direct, quotes } = store.wording(item.itemId);
  if (text !== undefined) return { ...item, opens, kept, quotes, text };
  const journal = new RunItemStore(services.db);
  const target = journal.get(refTarget(item, 'item') ?? '');
  if (target?.kind === 'reasoning') {
    const { summary, signature, accountId, model } = target.data;
    const signed = { signature: asText(signature), accountId: asText(accountId), model: asText(model) };
    return { ...item, text: asText(summary), signed };
  }
  if (target?.kind !== 'tool_call' && target?.kind !== 'tool_result') {
    return { ...item, opens: 'message', text: asText(target?.data.text) || lineText(services, store.agentId, item) };
  }
  const callKey = `${target.runId}:${target.data.callId}`;
  const made = callItemId ? journal.get(callItemId) : journal.byKey(callKey);
  // A kill may have come between the result and its place here.
  const result = target.kind === 'tool_result' ? target : journal.byKey(`${callKey}:result`);
  const call = callOf(made ?? target, result);
  const outputBlob = asText(result?.data.outputBlob) || undefined;
  return { ...item, opens, kept, direct, quotes: asText(result?.data.quotes), text: '', call, outputBlob };
}

export function callOf({ name = '', data }: RunItem, result?: RunItem): EntryCall {
  return {
    name,
    args: asObject(data.args),
    callId: asText(data.callId),
    output: result ? asText(result.data.output ?? result.data.summary) : withoutResult,
    ok: result?.data.ok === true,
    own: data.own === true,
    shows: (['outside', 'theirs'] as const).find((one) => one === data.shows),
    managed: data.managed === true,
  } satisfies EachField<EntryCall>;
}

/** For a row that came without its wording. */
function lineText(services: Services, agentId: string, item: ContextItem): string {
  const line = services.chats.message(refTarget(item, 'msg') ?? '');
  return line ? messageLines(lineContext(services, agentId), saidToTurn([line])).lines.join('\n') : '';
}
