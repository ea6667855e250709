import type { JsonObject } from '../../../../common/json.ts';
import { clipMiddle } from '../../../../common/text/cut-text.ts';
import { asLines } from '../../../../common/text/wording.ts';
import type { HistoryItem } from '../../contract/session-requests.ts';
import { earlierCallRecord } from '../../shared/earlier-call-record.ts';
import { isNativeShellCall, omittedShellCallsNote } from '../../window/native-shell-calls.ts';
import { type MappedCall, mapNativeCall, type ReplayTarget } from './map-native-call.ts';

export interface ReplayedCall {
  type: 'call';
  /** A tool of the runtime under its plain name, one of the engine's own, or a script of Codex. */
  as: 'hub' | 'native' | 'custom';
  name: string;
  args: JsonObject;
  /** Unique among the steps. */
  callId: string;
  output: string;
  failed: boolean;
}

type ReplayStep =
  | { type: 'message'; role: 'user' | 'assistant'; text: string }
  | { type: 'reasoning'; text: string; signature: string }
  | ReplayedCall;

/** An agent's recorded context as a rebuilt session takes it. Each engine writes the steps in its own form. */
export function replaySteps(items: readonly HistoryItem[], target: ReplayTarget): ReplayStep[] {
  const steps: ReplayStep[] = [];
  const callIds = new Set<string>();
  let omitted = 0;
  const noteOmitted = () => {
    if (omitted > 0) steps.push({ type: 'message', role: 'user', text: omittedShellCallsNote(omitted) });
    omitted = 0;
  };
  for (const item of items.filter(({ nested }) => !nested)) {
    if (item.call && isNativeShellCall(item.call, item.origin?.engine)) {
      omitted++;
      continue;
    }
    noteOmitted();
    const step = item.call ? callStep(item, item.call, target, callIds) : plainStep(item, target);
    if (step) steps.push(step);
  }
  noteOmitted();
  return steps;
}

function callStep(
  { itemId, origin, calls, stamp }: HistoryItem,
  call: NonNullable<HistoryItem['call']>,
  target: ReplayTarget,
  used: Set<string>,
): ReplayStep {
  const isOurs = !call.own && call.name !== 'tool';
  const mapped: MappedCall = isOurs
    ? { as: 'hub', name: call.name, args: call.args }
    : mapNativeCall(call, origin?.engine, target);
  if (mapped.as === 'note') {
    return { type: 'message', role: 'user', text: earlierCallRecord(call, { detail: mapped.detail, calls, stamp }) };
  }
  const recorded = call.callId.trim() || `call_${itemId}`;
  const callId = used.has(recorded) ? `${recorded}_${itemId}` : recorded;
  used.add(callId);
  const failed = call.ok === false;
  const output = asLines([clipMiddle(call.output || (failed ? 'failed' : 'ok')), stamp]);
  return { type: 'call', ...mapped, callId, output, failed };
}

function plainStep(item: HistoryItem, target: ReplayTarget): ReplayStep | undefined {
  const { itemId, kind, role, origin, reasoning } = item;
  if (kind === 'r') {
    // A provider refuses signed reasoning from another account or another family of models.
    const isOwn = origin?.engine === target.engine && origin.accountId === target.accountId;
    if (!reasoning?.signature || !isOwn || familyOf(origin.model) !== familyOf(target.model)) return undefined;
    return { type: 'reasoning', text: item.text, signature: reasoning.signature };
  }
  const text = asLines([item.text, item.stamp]);
  if (!text.trim()) return undefined;
  if (role === 'tool') return { type: 'message', role: 'user', text: `[${itemId}]\n${clipMiddle(text)}` };
  return { type: 'message', role, text };
}

function familyOf(model: string): string {
  const name = model.toLowerCase().replace(/\[.*$/, '');
  return name
    .replace(/^.*[:/]/, '')
    .split('-', 2)
    .join('-');
}
