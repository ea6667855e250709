import { letterId } from '../../../common/connectors/letter-id.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { isMailSender, letterOf } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';

/**
 * Whether the letter is one that the turn is about; any may be where nobody knows which these are. Where the turn has moved
 * it, `mover` has told its new id.
 */
export function isOwnLetter({ services, runId }: ToolContext, letter: string, mover: string): boolean {
  const senders = colleaguesBehind(services, runId).filter(isMailSender);
  const own = new Set(senders.map(letterOf));
  if (own.has(undefined)) return true;
  const mailbox = mover.replace(/^app\.|\.[^.]*$/g, '');
  const moves = new Set<string>();
  for (const { kind, name, data } of services.runs.items(runId, { kinds: ['tool_call', 'tool_result'] })) {
    const callId = asText(data.callId);
    if (name !== mover) continue;
    if (kind === 'tool_call' && own.has(letterId(mailbox, asText(asObject(data.args).id)))) moves.add(callId);
    const [, id] = (kind === 'tool_result' && moves.has(callId) && / New id: (.+)$/.exec(asText(data.output))) || [];
    if (id) own.add(letterId(mailbox, id));
  }
  return own.has(letter);
}
