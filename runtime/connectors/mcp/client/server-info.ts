import { dropUndefined } from '../../../../common/columns.ts';
import { asObject, type JsonObject } from '../../../../common/json.ts';
import type { McpServerInfo } from '../app-connection.ts';
import { cleanLabel, cleanProse } from './clean-text.ts';

export function readServerInfo(answer: JsonObject, protocolVersion: string): McpServerInfo {
  const { name, version } = asObject(answer.serverInfo);
  return dropUndefined({
    protocolVersion,
    name: cleanLabel(name, 100),
    version: cleanLabel(version, 50),
    instructions: cleanProse(answer.instructions, 4000),
  });
}
