import { captionLinesKept } from '../../../common/calls/call-constants.ts';
import type { CallCaption } from '../../../common/records/call.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { plainMarkup } from '../../../common/text/plain-text.ts';
import type { LineInCall } from '../words/call-line-text.ts';

const captionChars = 4000;

/** A new line takes the place of what was heard of it so far, and of what its agent wrote, when somebody spoke over that. */
export function withCaption(captions: readonly CallCaption[], added: CallCaption): CallCaption[] {
  const [heard = ''] = added.text.split(/ ?…$/);
  const isWritten = ({ from, text }: CallCaption) =>
    from.replace('agent:', 'voice:') === added.from &&
    (text === added.text || (heard !== added.text && text.startsWith(heard)));
  const others = captions.filter((one) => !(one.from === added.from ? one.partial : isWritten(one)));
  return [...others, added].slice(-captionLinesKept);
}

export function captionOf({ at, who, name, agentId, text, source }: Omit<LineInCall, 'seq' | 'whose'>): CallCaption {
  const isAgents = who === 'voice' || who === 'agent';
  const from = isAgents ? `${who}:${agentId}` : who === 'person' ? 'person' : (source ?? 'system');
  const shown = isAgents ? firstChars(oneLine(plainMarkup(text).replace(/[*_#>|~`]+/g, ' ')), captionChars) : text;
  return { at, from, name, text: shown, ...(source && { source }) };
}
