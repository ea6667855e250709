import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText, isPlainObject } from '../../../../common/json.ts';
import type { Masker } from '../../../../common/redaction/mask-strings.ts';
import { clipMiddle, firstChars } from '../../../../common/text/cut-text.ts';
import type { EngineEvent, ToolEnd } from '../../contract/engine-event.ts';
import { mcpToolPrefix } from '../command-line.ts';
import { shownByOwn } from '../permissions/step-facts.ts';

/** `parent` is the call that started the sub-agent whose call this is. */
export function toolUseEvents({ id, name: spelled, input }: JsonObject, mask: Masker, parent = ''): EngineEvent[] {
  const name = asText(spelled) || 'tool';
  const call = { type: 'tool_start', callId: asText(id), args: asObject(input), ...(parent && { parent }) } as const;
  if (name.startsWith(mcpToolPrefix)) {
    return [{ ...call, name: name.slice(mcpToolPrefix.length).replaceAll('__', '.'), own: false }];
  }
  const isCommand = name === 'Bash' && isPlainObject(input);
  const note = isCommand ? `running ${firstChars(mask(asText(input.command)), 60)}` : `using ${name}`;
  return [
    { ...call, name, own: true, shows: shownByOwn.get(name) },
    { type: 'status', note },
  ];
}

export function toolResultEvent({ tool_use_id, content, is_error }: JsonObject, mask: Masker): ToolEnd {
  const output = Array.isArray(content)
    ? content.map((item) => asText(asObject(item).text)).join('\n')
    : asText(content);
  return {
    type: 'tool_end',
    callId: asText(tool_use_id),
    ok: is_error !== true,
    summary: firstChars(mask(output), 120),
    ...(output && { output: clipMiddle(output) }),
  };
}
