import { isAbsolute } from 'node:path';
import { isGiven, isPlainObject, trimmed, tryParseJson } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { type OwnWrites, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { agentManifestPath } from '../../storage/agent-folder.ts';
import { moveAside } from '../../storage/text-files/rejected-file.ts';
import { isHomeText } from '../home/home-folder.ts';

/** An agent's `agent.json`. Only its home counts; the rest is there for people and tools. */
interface Manifest {
  text?: string;
  home?: string;
  /** Somebody wrote something there that cannot be used. */
  unusable: boolean;
}

/** Nothing when there is no such file. */
export function readManifest(data: string, agentId: string): Manifest | undefined {
  const result = readTextFile(agentManifestPath(data, agentId), { maxBytes: 64 * 1024 });
  if (result.kind === 'missing') return undefined;
  const parsed = result.kind === 'ok' && tryParseJson(result.text);
  if (result.kind !== 'ok' || !isPlainObject(parsed)) return { unusable: true };
  const home = trimmed(parsed.home);
  if (isHomeText(home) && isAbsolute(home)) return { text: result.text, home, unusable: false };
  return { text: result.text, unusable: isGiven(parsed.home) && parsed.home !== '' };
}

/** A file that says all this already is left alone; an unusable one is kept beside the new one. */
export function writeManifest(data: string, writes: OwnWrites, { id, name, role }: Agent, home?: string): void {
  const file = agentManifestPath(data, id);
  const current = readManifest(data, id);
  const text = JSON.stringify({ format: 'ostrel-agent-core', version: 1, id, name, role, home }, null, 2);
  if (text === current?.text) return;
  if (current?.unusable) moveAside(file);
  writeFileAtomic(file, `${text}\n`, writes);
}
