import type { JsonObject } from '../../common/json.ts';
import { maskStrings } from '../../common/redaction/mask-strings.ts';
import { callingAgentId, callingRunId } from '../../common/rpc.ts';
import type { CheckedCall } from './agent-call-check.ts';
import { withWholeLinks } from './gate/whole-links.ts';

const readByOthers = /^(?:agents|chats|media|messages|modes|notes|references|schedules|skills|spaces)\./;

/** An agent may have read a secret with its own tools. What it writes for others is masked, as by the tool for it. */
export function maskAgentWords(method: string, params: JsonObject, { scope, services }: CheckedCall): JsonObject {
  if (!callingAgentId(scope)) return params;
  const words = readByOthers.test(method) ? maskStrings(params, (text) => services.secrets.redact(text)) : params;
  return maskStrings(words, (text) => withWholeLinks(services, callingRunId(scope), text));
}
