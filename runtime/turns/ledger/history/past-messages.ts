import type { PastCall, PastMessage, ToolSpec } from '../../../engines/contract/engine-request.ts';
import { earlierCallRecord } from '../../../engines/shared/earlier-call-record.ts';
import { isNativeShellCall, omittedShellCallsNote } from '../../../engines/window/native-shell-calls.ts';
import type { Entry, EntryCall } from '../read-entry.ts';
import { allAsShown } from './as-shown.ts';

const foldedNote =
  '(Older parts of my context are folded away: context.list shows them, context.restore brings them back, chat.read finds chat lines.)';

/**
 * The history for an engine that keeps none. Unless something was folded since, these are the very messages of the
 * last request, so that the provider reads them from its cache.
 */
export function pastMessages(entries: readonly Entry[], tools: readonly ToolSpec[], folded = false): PastMessage[] {
  const offered = new Set(tools.map(({ name }) => name));
  const callIds = new Set<string>();
  const messages: PastMessage[] = folded ? [{ role: 'user', parts: [foldedNote] }] : [];
  for (const entry of allAsShown(entries)) {
    const { call, kind, text, opens, kept, direct } = entry;
    const last = messages.at(-1);
    const replayed = call && replayedCall(call, offered, direct);
    if (replayed) {
      // Providers want each id once in a request, and some local servers begin anew in every turn.
      const isTaken = !replayed.id || callIds.has(replayed.id);
      if (isTaken) replayed.id = `call_${entry.itemId}`;
      callIds.add(replayed.id);
      const answer =
        last?.role === 'assistant' && !opens ? last : { role: 'assistant' as const, text: '', calls: [], kept };
      if (answer !== last) messages.push(answer);
      answer.calls.push(replayed);
      // What is kept belongs to the calls as the service knows them.
      if (isTaken) answer.kept = undefined;
    } else if (call) messages.push({ role: 'user', parts: [callAsText(call, entry)] });
    else if (kind === 'assistant') messages.push({ role: 'assistant', text, calls: [], kept });
    else if (kind !== 'reasoning') addInput(messages, entry);
  }
  // A conversation has to begin with the user.
  return messages[0]?.role === 'assistant' ? [{ role: 'user', parts: ['(continue)'] }, ...messages] : messages;
}

function addInput(messages: PastMessage[], { text, opens }: Entry): void {
  const last = messages.at(-1);
  if (last?.role !== 'user' || opens === 'message') messages.push({ role: 'user', parts: [text] });
  else if (opens || !(last.parts.at(-1)?.endsWith('\n') || text.startsWith('\n'))) last.parts.push(text);
  else last.parts.push(`${last.parts.pop()}${text}`);
}

function replayedCall(
  { name, args, callId: id, output, ok, own }: EntryCall,
  offered: Set<string>,
  direct = false,
): PastCall | undefined {
  if (own || !(offered.has(name) || offered.has('tools.call'))) return undefined;
  const call = direct || offered.has(name) ? { tool: name, args } : { tool: 'tools.call', args: { name, args } };
  return { id, ...call, output, isError: !ok };
}

function callAsText(call: EntryCall, { origin }: Entry): string {
  return isNativeShellCall(call, origin?.engine) ? omittedShellCallsNote(1) : earlierCallRecord(call);
}
