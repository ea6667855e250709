import { isAbsolute } from 'node:path';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { agentManifestPath } from '../../storage/agent-folder.ts';
import { readTextFile } from '../../storage/text-files/read-text-file.ts';
import { type OwnWrites, writeFileAtomic } from '../../storage/text-files/write-file-atomic.ts';
import { isHomeText } from './home-folder.ts';

/** The text of an agent's `agent.json`; nothing when there is none that can be read. */
export function readManifest(data: string, agentId: string): string | undefined {
  const result = readTextFile(agentManifestPath(data, agentId), { maxBytes: 64 * 1024 });
  return result.kind === 'ok' ? result.text : undefined;
}

/** Without a new home the one in the file stays. A file that says all this already is left alone. */
export function writeManifest(data: string, writes: OwnWrites, { id, name, role }: Agent, newHome?: string): void {
  const current = readManifest(data, id);
  const home = newHome ?? homeIn(current);
  const text = JSON.stringify({ format: 'ostrel-agent-core', version: 1, id, name, role, home }, null, 2);
  if (text !== current) writeFileAtomic(agentManifestPath(data, id), `${text}\n`, writes);
}

function homeIn(manifest = ''): string | undefined {
  const parsed = tryParseJson(manifest);
  const home = isPlainObject(parsed) && typeof parsed.home === 'string' ? parsed.home.trim() : '';
  return isHomeText(home) && isAbsolute(home) ? home : undefined;
}
